import { ArgumentError } from '@/core/errors';
import { type InitOf, intOpt, kept, record } from '@/core/record';
import type { FinishRule } from './game-status';

const shotLimit = intOpt(1, 1_000_000);
const timeLimitMs = intOpt(100, 86_400_000);
const countdownMs = intOpt(0, 60_000);
const defaultCountdownMs = 3000;

const RuleFields = record({ shotLimit, timeLimitMs, countdownMs, finishRule: kept<FinishRule | undefined>() });
const LimitFields = record({ shotLimit, timeLimitMs });

/** The rules of a game or of a game mode, as far as they are set. */
export class GameRuleOverrides extends RuleFields {
  constructor(init: InitOf<typeof RuleFields> = {}) {
    super(init);
  }
}

/** The limits of one lane, where they differ from those of its game. */
export class LaneLimitOverrides extends LimitFields {
  constructor(init: InitOf<typeof LimitFields> = {}) {
    super(init);
  }
}

/** The rules that hold for a game, or for one lane of it. */
export class ResolvedGameRules {
  readonly shotLimit?: number;
  readonly timeLimitMs?: number;
  readonly finishRule: FinishRule;
  readonly countdownMs: number;

  private constructor(game: GameRuleOverrides, mode?: GameRuleOverrides, lane?: LaneLimitOverrides) {
    this.shotLimit = lane?.shotLimit ?? game.shotLimit ?? mode?.shotLimit;
    this.timeLimitMs = lane?.timeLimitMs ?? game.timeLimitMs ?? mode?.timeLimitMs;
    this.finishRule = game.finishRule ?? mode?.finishRule ?? 'firstLimit';
    this.countdownMs = game.countdownMs ?? mode?.countdownMs ?? defaultCountdownMs;
  }

  /** The lane's own limits come first, then the game's rules, then those of its mode. */
  static resolve(
    game: GameRuleOverrides,
    mode?: GameRuleOverrides,
    { lane }: { lane?: LaneLimitOverrides } = {},
  ): ResolvedGameRules {
    const rules = new ResolvedGameRules(game, mode, lane);
    if (rules.finishRule !== 'manual' && rules.shotLimit === undefined && rules.timeLimitMs === undefined) {
      throw new ArgumentError('A non-manual game requires a shot or time limit.');
    }
    return rules;
  }
}
