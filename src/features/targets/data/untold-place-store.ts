/*
 * Loads and saves a list of boards under one preferences key per organization and location.
 * Failures are logged and swallowed: a failed read gives an empty list, and a failed write
 * resolves like a successful one.
 */
import { logFailure } from '@/core/log';
import type { OpenPreferences } from '@/platform/ports';
import { readBoards, writeBoards } from '../hardware/data/placed-boards';
import type { PlacedBoard } from '../hardware/domain';
import type { StructureScope } from './target-structure-repository';

/** Keeps what the server has still to learn of a location's boards, whoever works there. It never fails. */
export class UntoldPlaceStore {
  private readonly open: OpenPreferences;
  private readonly key: string;

  constructor(open: OpenPreferences, { organization_id, location_id }: StructureScope) {
    this.open = open;
    this.key = `kelo.target.places.untold.v1.${organization_id}:${location_id}`;
  }

  async read(): Promise<readonly PlacedBoard[]> {
    try {
      // The outer `await` is needed: a bare returned promise would reject outside this `try`, and
      // the caller would get the error.
      return await readBoards(await this.open(), this.key);
    } catch (error) {
      logFailure('read which places the server has still to learn', error);
      return [];
    }
  }

  async write(boards: readonly PlacedBoard[]): Promise<void> {
    try {
      await writeBoards(await this.open(), this.key, boards);
    } catch (error) {
      logFailure('remember which places the server has still to learn', error);
    }
  }
}
