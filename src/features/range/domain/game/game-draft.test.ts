/*
 * Covers what a game draft accepts and sends, how the rules of lane, game and mode are merged, and
 * how a mode and its price are read. The refusal tables change one part of an otherwise valid
 * draft or mode, so the expected message shows which rule has spoken. Cases without an expectation
 * pass by not throwing.
 */
import { describe, expect, it } from 'vitest';
import { RangeGameModeRecord, RangeGamePrice } from './game-catalog';
import { RangeGameDraft, RangeGameLaneDraft } from './game-draft';
import { GameRuleOverrides, LaneLimitOverrides, ResolvedGameRules } from './game-rules';

/**
 * Device ids come from the position, so each call starts again at d0. Joining two calls therefore
 * repeats a board while the lane numbers differ, and `lanes(3, 3)` repeats a number on two boards.
 */
const lanes = (...numbers: (number | undefined)[]) =>
  numbers.map((laneNumber, index) => new RangeGameLaneDraft({ deviceId: `d${index}`, laneNumber }));
/**
 * Sets neither a limit nor a finish rule, which is valid by itself and is refused only where a
 * limit is needed.
 */
const endless = new GameRuleOverrides({ countdownMs: 0 });
const draft = (init: Partial<ConstructorParameters<typeof RangeGameDraft>[0]>) =>
  new RangeGameDraft({
    clientRequestId: 'req_1',
    rules: new GameRuleOverrides({ shotLimit: 5 }),
    lanes: lanes(1),
    ...init,
  });

describe('a draft', () => {
  it.each([
    ['no lanes', { lanes: [] }, 'must contain between 1 and 100 lanes'],
    ['101 lanes', { lanes: lanes(...Array(101).fill(undefined)) }, 'must contain between 1 and 100 lanes'],
    ['one board twice', { lanes: [...lanes(1), ...lanes(2)] }, 'A device cannot occur twice in one game.'],
    ['one lane number twice', { lanes: lanes(3, 3) }, 'Explicit lane numbers must be unique.'],
    ['neither mode nor limit', { rules: endless }, 'A game without a mode requires a shot or time limit.'],
  ])('with %s is refused', (_, init, message) => {
    expect(() => draft(init)).toThrow(message);
  });

  it('may have lanes without numbers, and no limit when its mode or the operator ends it', () => {
    // A hundred missing numbers must not count as repeats of each other, and 100 is the largest
    // count allowed.
    draft({ lanes: lanes(...Array(100).fill(undefined)) });
    draft({ rules: endless, gameModeId: '4' });
    draft({ rules: new GameRuleOverrides({ finishRule: 'manual' }) });
  });

  it('sends only the rules that are set, and never the launch policy', () => {
    // `JSON.stringify` leaves out undefined values, so the unset rules vanish, while the countdown
    // of 0 is a set value and has to stay.
    const text = JSON.stringify(draft({ rules: endless, gameModeId: '4', semiAutomaticOnly: true }).toJson());
    expect(text).toBe(
      '{"client_request_id":"req_1","game_mode_id":"4","countdown_ms":0,"lanes":[{"device_id":"d0","lane_number":1}]}',
    );
  });
});

describe('the rules of a lane', () => {
  const mode = new GameRuleOverrides({ shotLimit: 20, finishRule: 'bothLimits' });

  it('come from the lane, then the game, then the mode', () => {
    const game = new GameRuleOverrides({ shotLimit: 10, countdownMs: 0 });
    const lane = new LaneLimitOverrides({ shotLimit: 5 });
    // The shot limit is 5 from the lane, not 10 or 20. The game has no finish rule, so the mode's
    // is taken, and the game's countdown of 0 must not pass for a missing one.
    expect(ResolvedGameRules.resolve(game, mode, { lane })).toMatchObject({
      shotLimit: 5,
      finishRule: 'bothLimits',
      countdownMs: 0,
    });
    // Nobody sets a countdown here, so 3000 is the default of the resolution itself.
    expect(ResolvedGameRules.resolve(new GameRuleOverrides(), mode)).toMatchObject({
      shotLimit: 20,
      countdownMs: 3000,
    });
  });

  it('need a limit unless the operator ends the game', () => {
    expect(() => ResolvedGameRules.resolve(endless)).toThrow('A non-manual game requires a shot or time limit.');
    expect(ResolvedGameRules.resolve(new GameRuleOverrides({ finishRule: 'manual' })).shotLimit).toBeUndefined();
  });
});

describe('a game mode', () => {
  const json = { id: '1', name: 'Дуэль', finish_rule: 'manual', countdown_ms: 3000 };

  it.each([
    [{ countdown_ms: null }, 'countdown_ms must be an integer.'],
    [{ countdown_ms: 70_000 }, 'must be between 0 and 60000'],
    [{ price: 100 }, 'price must be an object.'],
    [{ price: { amount_minor: -1, currency: 'RUB' } }, 'must be between 0 and 1000000000000'],
  ])('with %j is refused', (more, message) => {
    expect(() => RangeGameModeRecord.fromJson({ ...json, ...more })).toThrow(message);
  });

  it('is free without a price', () => {
    expect(RangeGameModeRecord.fromJson(json).price.label).toBe('Бесплатно');
  });

  // Minor units are hundredths here: 150050 becomes 1500,50, a whole sum loses its decimals and 5
  // is padded to 0,05. The lower-case code given below comes out in capitals.
  it.each([
    [150_050, '1500,50 RUB'],
    [10_000, '100 RUB'],
    [5, '0,05 RUB'],
  ])('for %i minor units costs %s', (amountMinor, label) => {
    expect(new RangeGamePrice({ amountMinor, currency: 'rub' }).label).toBe(label);
  });
});
