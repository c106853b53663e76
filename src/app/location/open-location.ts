import { isAccessRefused, refusal } from '@/core/api';
import { messageOf } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import { RangeAccessPolicy } from '@/features/auth/domain';
import { GameProfilesController } from '@/features/games/application/game-profiles-controller';
import { GameProfilesScope } from '@/features/games/domain';
import type { RangeOfflineCoordinator } from '@/features/offline/application/offline-coordinator';
import { restoreOfflineActivePointers } from '@/features/offline/application/offline-pointers';
import { RangeOfflineScope } from '@/features/offline/domain';
import { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeGameDetail } from '@/features/range/domain';
import { SharedPreferencesTargetPlacementStore } from '@/features/targets/hardware/data/target-placement-store';
import type { RunScope } from '../run-scope';
import type { Place } from './current-location';
import { closedTexts, LocationClosed } from './location-closed';

interface Opening {
  readonly run: RunScope;
  readonly place: Place;
  readonly offline: RangeOfflineCoordinator;
  readonly signal: AbortSignal;
}

interface OfflineAccess {
  readonly isVerified: boolean;
  readonly isFresh: boolean;
  readonly failure?: unknown;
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

/**
 * Opens a location only when it could go on without the server: under a verified snapshot, or to end the games that
 * still run there. Fails with a LocationClosed that says what is missing.
 */
export async function openLocation(opening: Opening): Promise<OpenedLocation> {
  const { run, place, signal } = opening;
  const { session, platform } = run;
  const operations = new RangeOperationsController({ ...platform, scope: new RangeOfflineScope(place), session });
  const gameProfiles = new GameProfilesController({ ...platform, scope: new GameProfilesScope(place), session });
  try {
    // What is known of the person's rights may be old by now.
    if (!isLetIn(session, place)) await unlessAborted(session.revalidate(), signal);
    const access = await findOfflineAccess(opening, operations);
    const games = await recoverGames(opening);
    if (!access.isVerified && games.length === 0) throw closedFor(session, access.failure);
    await gameProfiles.initialize();
    // Whoever is quick with the first Play would sell a game for nothing; but a gun that may be live needs its Stop now.
    const mayWait = games.length === 0;
    if (mayWait && !gameProfiles.areFromServer) await unlessAborted(gameProfiles.refreshFromServer(), signal);
    signal.throwIfAborted();
    const playedBefore = games.flatMap(({ lanes }) => lanes.map(({ deviceId }) => deviceId));
    const targets = new SharedPreferencesTargetPlacementStore(platform.openPreferences, place.locationId);
    const hasDuel = async () => (await run.activeGameStore.load(place.key)) !== undefined;
    const wasLeftInPlay = games.length > 0 || (await hasDuel()) || (await targets.readMotion());
    return { operations, gameProfiles, hasFreshOfflineAccess: access.isFresh, playedBefore, wasLeftInPlay };
  } catch (error) {
    operations.dispose();
    gameProfiles.dispose();
    throw isAccessRefused(error) ? new LocationClosed(messageOf(error), error) : error;
  }
}

/** Refused while the location could not be opened: a tap on it would put the tablet out of work. */
export async function requireOpenable(
  session: RangeSessionController,
  offline: RangeOfflineCoordinator,
  scope: RangeOfflineScope,
): Promise<void> {
  try {
    await offline.prepareBootstrap(scope);
  } catch (failure) {
    logFailure('prepare another location', failure);
    throw refusal('location_not_prepared', closedFor(session, failure).message);
  }
}

/** The boards of the verified snapshot stand in for the server's own list. */
export async function showSignedDevices(
  operations: RangeOperationsController,
  { signedDevices, verifiedBootstrap }: RangeOfflineCoordinator,
): Promise<void> {
  if (!verifiedBootstrap) return;
  await operations.applyVerifiedOfflineDevices({
    devices: signedDevices,
    fetchedAt: verifiedBootstrap.snapshot.generatedAt,
  });
}

async function findOfflineAccess(opening: Opening, operations: RangeOperationsController): Promise<OfflineAccess> {
  const { run, place, offline, signal } = opening;
  const scope = new RangeOfflineScope(place);
  const { verifiedBootstrap } = await offline.loadBootstrap(scope);
  signal.throwIfAborted();
  if (verifiedBootstrap) {
    await showSignedDevices(operations, offline);
    return { isVerified: true, isFresh: false };
  }
  // After a start the server may not have confirmed the session yet: that says nothing about the connection.
  await unlessAborted(confirmSession(run.session), signal);
  if (run.session.state === 'signedInOffline') return { isVerified: false, isFresh: false };
  let isFresh = false;
  try {
    await unlessAborted(offline.refreshBootstrap(scope), signal);
    isFresh = true;
    await showSignedDevices(operations, offline);
    return { isVerified: true, isFresh };
  } catch (failure) {
    signal.throwIfAborted();
    logFailure('prepare the first offline snapshot', failure);
    return { isVerified: isFresh, isFresh, failure };
  }
}

async function recoverGames({ run, place, offline, signal }: Opening): Promise<readonly RangeGameDetail[]> {
  signal.throwIfAborted();
  const games = await offline.recoverAfterCrash();
  signal.throwIfAborted();
  await restoreOfflineActivePointers({
    games,
    deviceIds: offline.signedDevices.map(({ id }) => id),
    offline,
    store: run.activeGameStore,
    locationKey: place.key,
  });
  signal.throwIfAborted();
  return games;
}

function closedFor(session: RangeSessionController, failure: unknown): LocationClosed {
  if (session.state === 'signedInOffline') return new LocationClosed(closedTexts.offline, failure);
  return new LocationClosed(failure === undefined ? closedTexts.notPrepared : closedTexts.refused, failure);
}

function isLetIn({ user }: RangeSessionController, { organizationId, locationId }: Place): boolean {
  return user !== undefined && new RangeAccessPolicy(user).canSeeLocation(organizationId, locationId);
}

async function confirmSession(session: RangeSessionController): Promise<void> {
  await untilIdle(session);
  if (session.state === 'signedInOffline') await session.revalidate();
}

function untilIdle(session: RangeSessionController): Promise<void> {
  if (!session.isBusy) return Promise.resolve();
  return new Promise((resolve) => {
    const leave = session.listen(() => {
      if (session.isBusy) return;
      leave();
      resolve();
    });
  });
}

/** Stops waiting when the signal says so; the work itself goes on unheard. */
function unlessAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(signal.reason);
    if (signal.aborted) giveUp();
    signal.addEventListener('abort', giveUp, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', giveUp));
  });
}
