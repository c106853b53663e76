import { Fields, recordFamily } from '@/core/json';
import { instantOpt, kept, publicId, record } from '@/core/record';
import { GameStatus } from './game-status';

const MutationFields = record({
  gameId: (value: string) => publicId(value, 'id'),
  startedAt: instantOpt,
  status: kept<GameStatus>(),
});

/** The server's answer to the start, pause, resumption, finish or cancellation of a game. */
export class RangeGameMutationResult extends MutationFields {
  static fromJson(json: unknown): RangeGameMutationResult {
    const f = new Fields(json, recordFamily, 'game');
    return new RangeGameMutationResult({
      gameId: f.text('id'),
      status: GameStatus.fromWire(f.text('status')),
      startedAt: f.timeOpt('started_at'),
    });
  }
}

/** The game that the server made, or had already made for the same request. */
export class RangeGameCreateResult extends record({ gameId: publicId }) {}
