import type { RangeServerCalls } from '@/core/api';
import { answerFamily, Fields } from '@/core/json';
import type { ShotEvent } from '@/features/range/domain';
import type { ImportRequest } from './import-request';

/** Hands local games over to the server, which knows a repeated game and a repeated shot again. */
export class ImportClient {
  private readonly server: Pick<RangeServerCalls, 'authorizedPost'>;

  constructor(server: Pick<RangeServerCalls, 'authorizedPost'>) {
    this.server = server;
  }

  /** Gives the id that the game has at the server. */
  async importGame(request: ImportRequest): Promise<string> {
    const { data } = await this.server.authorizedPost('offline.game.import', request);
    return new Fields(data, answerFamily, 'data').object('game').text('id');
  }

  async addShots(request: ImportRequest, shots: readonly ShotEvent[]): Promise<void> {
    await this.server.authorizedPost('shots.batch', {
      organization_id: request.organization_id,
      location_id: request.location_id,
      game_id: request.game.client_game_id,
      events: shots.map((shot) => shot.toJson()),
    });
  }
}
