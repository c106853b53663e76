import { unlessAborted } from '@/core/async';
import { GameProfilesController } from '@/features/games/application/game-profiles-controller';
import { GameProfilesScope } from '@/features/games/domain';
import { requireReadiness } from '@/features/offline/application/location-readiness';
import type { RangeOfflineCoordinator } from '@/features/offline/application/offline-coordinator';
import { RangeOfflineScope } from '@/features/offline/domain';
import { RangeOperationsController } from '@/features/range/application/operations-controller';
import { SharedPreferencesTargetPlacementStore } from '@/features/targets/hardware/data/target-placement-store';
import type { RunScope } from '../run-scope';
import type { Place } from './current-location';

interface Opening {
  readonly run: RunScope;
  readonly place: Place;
  readonly offline: RangeOfflineCoordinator;
  readonly signal: AbortSignal;
}

/** What a location needs to be worked in. */
export interface OpenedLocation {
  readonly operations: RangeOperationsController;
  readonly gameProfiles: GameProfilesController;
  /** The offline access was downloaded just now. */
  readonly hasFreshOfflineAccess: boolean;
  /** The lanes of games that still run on this tablet, by server device. */
  readonly playedBefore: readonly string[];
  /** Also in the middle of a duel, which the server knows, or while targets moved. */
  readonly wasLeftInPlay: boolean;
}

/** Fails with a LocationClosed that says what is missing. */
export async function openLocation({ run, place, offline, signal }: Opening): Promise<OpenedLocation> {
  const { session, platform, activeGameStore } = run;
  const { key: locationKey } = place;
  const scope = new RangeOfflineScope(place);
  const operations = new RangeOperationsController({ ...platform, scope, session });
  const gameProfiles = new GameProfilesController({ ...platform, scope: new GameProfilesScope(place), session });
  const opening = { session, offline, scope, operations, activeGameStore, locationKey, signal };
  try {
    const { games, hasFreshOfflineAccess } = await requireReadiness(opening);
    await gameProfiles.initialize();
    // Whoever is quick with the first Play would sell a game for nothing; but a gun that may be live needs its Stop now.
    const mayWait = games.length === 0;
    if (mayWait && !gameProfiles.areFromServer) await unlessAborted(gameProfiles.refreshFromServer(), signal);
    signal.throwIfAborted();
    const playedBefore = games.flatMap(({ lanes }) => lanes.map(({ deviceId }) => deviceId));
    const targets = new SharedPreferencesTargetPlacementStore(platform.openPreferences, place.locationId);
    const hasDuel = async () => (await activeGameStore.load(locationKey)) !== undefined;
    const wasLeftInPlay = games.length > 0 || (await hasDuel()) || (await targets.readMotion());
    return { operations, gameProfiles, hasFreshOfflineAccess, playedBefore, wasLeftInPlay };
  } catch (error) {
    operations.dispose();
    gameProfiles.dispose();
    throw error;
  }
}
