/*
 * Holds the JSON readers, the messages of `Fields`, the wire words, the canonical text and the
 * deep copy to examples. Most of the cases stand at the edge between absent, bad and accepted
 * values, where a loosened test in a reader would show first. Messages are compared too, so
 * rewording a fault or a family breaks these tests.
 */
import { describe, expect, it } from 'vitest';
import {
  BAD,
  canonicalJson,
  cloneJson,
  Fields,
  profileFamily,
  readFlag,
  readInt,
  recordFamily,
  storedFamily,
  wireEnum,
  workspaceFamily,
} from '.';

describe('whole numbers', () => {
  // The sign is parsed apart from the digits because `Number("-0x1F")` is NaN. An empty text is
  // absent, but " " is bad. 9007199254740993 is 2^53 + 1, which a double cannot hold, so it is
  // refused rather than rounded.
  it.each([
    [' +42 ', 42],
    ['-0x1F', -31],
    [4.0, 4],
    ['', undefined],
    [null, undefined],
    [4.5, BAD],
    ['4 shots', BAD],
    [' ', BAD],
    ['9007199254740993', BAD],
    [true, BAD],
  ])('%j reads as %s', (value, expected) => {
    expect(readInt(value, recordFamily)).toBe(expected);
  });
});

describe('flags', () => {
  // The stored family takes real booleans only. The last row brings its own rules, as the lenient
  // families read digits, not words.
  it.each([
    [recordFamily, '1', true],
    [recordFamily, 0, false],
    [recordFamily, 'true', BAD],
    [storedFamily, 1, BAD],
    [storedFamily, 'true', BAD],
    [{ flagText: 'words' } as const, 'false', false],
  ])('of %j: %j reads as %s', (accept, value, expected) => {
    expect(readFlag(value, accept)).toBe(expected);
  });
});

describe('the fields of an object', () => {
  const read = (json: unknown) => new Fields(json, recordFamily, 'game');

  it('are given as sent; null and an empty text are absent', () => {
    const f = read({ title: ' a ', note: '', at: '', parent: null });
    // The blanks stay, since this family does not trim.
    expect(f.text('title')).toBe(' a ');
    expect([f.textOpt('note'), f.timeOpt('at'), f.objectOpt('parent')]).toEqual([undefined, undefined, undefined]);
    expect(f.textOr('note', 'none')).toBe('none');
  });

  // Each attempt is a function, so that it throws inside `expect` and not while the table is
  // built. In the last row a number in place of a required text counts as missing, because the
  // family lacks `missingIsAbsent`.
  it.each([
    [() => read([]), 'game must be an object.'],
    [() => read({ id: ' ' }).text('id'), 'id must be a non-empty string.'],
    [() => read({ id: 5 }).textOpt('id'), 'id must be a string.'],
    [() => read({}).int('lane'), 'lane must be an integer.'],
    [() => read({ on: 'yes' }).flagOr('on', false), 'Expected a boolean.'],
    [() => read({ lanes: {} }).list('lanes', String), 'lanes must be a list.'],
    [() => read({ lanes: [1] }).list('lanes', String), 'lanes must be an object.'],
    [() => new Fields({}, profileFamily, 'profile').text('name'), 'profile.name must be a non-empty string.'],
    [() => new Fields({ id: 5 }, workspaceFamily, 'location').text('id'), 'id is required.'],
  ])('are refused by name (%#)', (attempt, message) => {
    expect(attempt).toThrow(message);
  });
});

describe('words on the wire', () => {
  const status = wireEnum<'inUse' | 'free'>('Unknown status: ', { inUse: 'in_use', free: 'free' });

  it('stand for exactly one member', () => {
    expect(status.fromWire('in_use')).toBe('inUse');
    expect(status.toWire('inUse')).toBe('in_use');
    // Two blanks: one ends the prefix, the other belongs to the word, which is not trimmed.
    expect(() => status.fromWire(' free')).toThrow('Unknown status:  free');
    // A lookup in a plain object would find the inherited `toString`; the map does not.
    expect(() => status.fromWire('toString')).toThrow('Unknown status: toString');
  });
});

describe('JSON documents', () => {
  it('have one canonical text', () => {
    // The engine lists the keys 9 and 10 by number, while the canonical order compares them as
    // text and puts "10" first. Undefined becomes null in a list but drops its key in an object,
    // and -0 is written as 0.
    const value = { б: 1, a: { z: [undefined, 'é\n'], y: undefined }, '10': 1e21, '9': -0 };
    expect(canonicalJson(value)).toBe('{"10":1e+21,"9":0,"a":{"z":[null,"é\\n"]},"б":1}');
  });

  it('are copied as a whole, or refused', () => {
    const source = { shots: [{ at: 1 }], note: undefined };
    const copy = cloneJson(source, 'payload');
    // Changes the source after copying; a shared list would now show 2.
    source.shots[0] = { at: 2 };
    expect(copy).toStrictEqual({ shots: [{ at: 1 }] });
    const cycle: Record<string, unknown> = {};
    cycle.self = cycle;
    // The bigint lies two levels down, yet the error still names the whole field, not the path.
    for (const value of [Number.NaN, () => 1, { deep: [1n] }, cycle]) {
      expect(() => cloneJson(value, 'payload')).toThrow(expect.objectContaining({ argument: 'payload' }));
    }
  });
});
