/*
 * Tests target layouts, layout templates, hits and commands through their public constructors and
 * JSON methods. Small builders nest targets in shelves and shelves in cabinets, so a case shows
 * little more than the value it is about. Accepted values are sent through real JSON text and
 * compared again; refused ones are matched on a part of the message.
 */
import { describe, expect, it } from 'vitest';
import { parseUtcMilliseconds } from '@/core/time/instant';
import { TargetCommand } from './target-command';
import { TargetHit } from './target-hit';
import { TargetLayout, TargetLayoutTemplate } from './target-layout';

/**
 * The number defaults to 1, so two targets made without one collide when put on the same shelf.
 * `more` comes last and can replace the keys above it.
 */
const target = (id: string, number = 1, more = {}) => ({
  id,
  target_number: number,
  display_name: `Мишень ${number}`,
  ...more,
});
const shelf = (id: string, number: number, ...targets: object[]) => ({
  id,
  shelf_number: number,
  display_name: `Полка ${number}`,
  targets,
});
const cabinet = (id: string, number: number, ...shelves: object[]) => ({
  id,
  cabinet_number: number,
  display_name: `Шкаф ${number}`,
  shelves,
});
const layout = (...cabinets: object[]) => TargetLayout.fromJson({ cabinets });

describe('a target layout', () => {
  it('comes back from its own JSON, with everything that was left out', () => {
    // Mixes in loose input that must still be read: a blank controller reference, a colour in
    // small letters with blanks around it, and an empty time.
    const read = layout(
      { ...cabinet('c1', 1, shelf('s1', 1, target('t1'), target('t2', 2))), controller_reference: ' ' },
      cabinet('c2', 2, shelf('s2', 1, target('t3', 1, { background_rgb: ' #ab0000 ', last_seen_at: '' }))),
    );
    expect(read.cabinets.map((each) => [each.targetCount, each.controllerReference])).toEqual([
      [2, undefined],
      [1, undefined],
    ]);
    // None of the last three was in the JSON; they are the defaults set while reading.
    expect(read.cabinets[1]?.shelves[0]?.targets[0]).toMatchObject({
      backgroundRgb: '#AB0000',
      mechanicalState: 'unknown',
      sensorEnabled: true,
      targetLightOn: false,
    });
    // Passes through text, where undefined keys vanish and null stays, so both ways of writing an
    // absent value must read back as absent.
    expect(TargetLayout.fromJson(JSON.parse(JSON.stringify(read.toJson())))).toEqual(read);
  });

  // Puts the shelves in different cabinets, where the checks within one shelf or cabinet can't see
  // a repeated id. Only the check over the whole layout can refuse it.
  const two = (first: object, second: object) => [cabinet('c1', 1, first), cabinet('c2', 2, second)];
  // Apart from the repeated value under test, the other ids and numbers in the uniqueness cases
  // differ, so a different check can't answer first. The last case passes an array where a cabinet
  // object belongs.
  it.each([
    ['Cabinet numbers must be unique.', [cabinet('a', 1), cabinet('b', 1)]],
    ['Cabinet ids must be unique.', [cabinet('a', 1), cabinet('a', 2)]],
    ['Shelf ids must be globally unique.', two(shelf('s', 1), shelf('s', 1))],
    ['Target ids must be globally unique.', two(shelf('s', 1, target('t')), shelf('r', 1, target('t')))],
    ['Shelf numbers must be unique within a cabinet.', [cabinet('a', 1, shelf('s', 1), shelf('r', 1))]],
    ['Target numbers must be unique within a shelf.', [cabinet('a', 1, shelf('s', 1, target('t'), target('u')))]],
    ['must be positive', [cabinet('a', 0)]],
    ['cabinet_number must be an integer.', [{ ...cabinet('a', 1), cabinet_number: '2' }]],
    ['Expected a string.', [{ ...cabinet('a', 1), status: 1 }]],
    ['Unknown target availability: lost', [{ ...cabinet('a', 1), status: 'lost' }]],
    ['Expected a boolean.', [cabinet('a', 1, shelf('s', 1, target('t', 1, { target_light_on: '1' })))]],
    ['must use #RRGGBB format', [cabinet('a', 1, shelf('s', 1, target('t', 1, { background_rgb: 'red' })))]],
    ['cabinet must be an object.', [[]]],
  ])('%s', (message, cabinets) => {
    expect(() => layout(...cabinets)).toThrow(message);
  });

  it('may be made new with up to 4096 targets', () => {
    const template = (targetsPerShelf: number) =>
      new TargetLayoutTemplate({ cabinetCount: 32, shelvesPerCabinet: 32, targetsPerShelf });
    // 32 × 32 × 4 is exactly 4096 and allowed; with 5 per shelf it is 5120. The 65 is stopped by
    // the limit of its own field, before the total is looked at.
    expect(template(4).totalTargets).toBe(4096);
    expect(() => template(5)).toThrow('must not exceed 4096');
    expect(() => template(65)).toThrow('must be between 1 and 64');
  });
});

describe('a target hit', () => {
  const eventAt = parseUtcMilliseconds('2025-01-02T03:04:05.678Z', 'event_at');
  const hit = { clientEventId: 'h1', targetId: 't1', eventAt };

  it('tells the server nothing of how its shot was found, and the store everything', () => {
    const matched = new TargetHit({ ...hit, correlationMethod: 'nearestTime', correlationConfidence: 1 });
    // Compared as text to show that absent fields and the empty payload leave no key behind, not
    // even a null.
    expect(JSON.stringify(matched.toRequestJson())).toBe(
      '{"client_event_id":"h1","target_id":"t1","event_at":"2025-01-02T03:04:05.678Z"}',
    );
    expect(TargetHit.fromJson(JSON.parse(JSON.stringify(matched.toJson())))).toEqual(matched);
  });

  // Confidence 0 is chosen because a check for truthy values would miss it.
  it.each([
    [{ correlationMethod: 'unmatched', correlationConfidence: 0 } as const, 'cannot have correlation metrics'],
    [{ correlationConfidence: 1.01 }, 'must be between 0 and 1'],
    [{ score: 1_000_000.5 }, 'must be finite and between -1000000.0 and 1000000.0'],
    [{ gameLaneId: '' }, 'must contain 1 to 20 chars'],
  ])('%j is refused', (more, message) => {
    expect(() => new TargetHit({ ...hit, ...more })).toThrow(message);
  });
});

it('a colour command needs a colour, other commands send no payload', () => {
  const command = { clientRequestId: 'r', targetId: 't' };
  expect(() => new TargetCommand({ ...command, type: 'backgroundRgb' })).toThrow('is required for background_rgb');
  const colour = new TargetCommand({ ...command, type: 'backgroundRgb', payload: { color: '#ff00aa' } });
  expect(colour.toJson()).toMatchObject({ type: 'background_rgb', payload: { color: '#FF00AA' } });
  // The payload defaults to {} in the record, so this shows that the empty object is left out on
  // writing.
  expect(JSON.stringify(new TargetCommand({ ...command, type: 'raise' }).toJson())).not.toContain('payload');
});
