import { isAccessRefused, refusal } from '@/core/api';
import { unlessAborted } from '@/core/async';
import { messageOf } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import { RangeAccessPolicy } from '@/features/auth/domain';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeActiveGameStores, RangeGameDetail } from '@/features/range/domain';
import type { RangeOfflineScope } from '../domain';
import { closedTexts, LocationClosed } from './location-closed';
import type { RangeOfflineCoordinator } from './offline-coordinator';
import { restoreOfflineActivePointers } from './offline-pointers';

interface Opening {
  readonly session: RangeSessionController;
  readonly offline: RangeOfflineCoordinator;
  readonly scope: RangeOfflineScope;
  readonly operations: RangeOperationsController;
  readonly activeGameStore: RangeActiveGameStores;
  /** See `runtimeKey`. */
  readonly locationKey: string;
  /** Another location is wanted. */
  readonly signal: AbortSignal;
}

interface OfflineAccess {
  readonly isVerified: boolean;
  readonly isFresh: boolean;
  readonly failure?: unknown;
}

interface ReadyLocation {
  /** The offline access was downloaded just now. */
  readonly hasFreshOfflineAccess: boolean;
  /** They still run on this tablet. */
  readonly games: readonly RangeGameDetail[];
}

/**
 * A location opens only when it could go on without the server: under a verified snapshot, or to end the games that
 * still run there. Fails with a LocationClosed that says what is missing.
 */
export async function requireReadiness(opening: Opening): Promise<ReadyLocation> {
  const { session, scope, signal } = opening;
  try {
    // What is known of the person's rights may be old by now.
    if (!isLetIn(session, scope)) await unlessAborted(session.revalidate(), signal);
    const access = await findOfflineAccess(opening);
    const games = await recoverGames(opening);
    if (!access.isVerified && games.length === 0) throw closedFor(session, access.failure);
    return { hasFreshOfflineAccess: access.isFresh, games };
  } catch (error) {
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

async function findOfflineAccess({ session, offline, scope, operations, signal }: Opening): Promise<OfflineAccess> {
  const { verifiedBootstrap } = await offline.loadBootstrap(scope);
  signal.throwIfAborted();
  if (verifiedBootstrap) {
    await showSignedDevices(operations, offline);
    return { isVerified: true, isFresh: false };
  }
  // After a start the server may not have confirmed the session yet: that says nothing about the connection.
  await unlessAborted(confirmSession(session), signal);
  if (session.state === 'signedInOffline') return { isVerified: false, isFresh: false };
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

async function recoverGames(opening: Opening): Promise<readonly RangeGameDetail[]> {
  const { offline, activeGameStore: store, locationKey, signal } = opening;
  signal.throwIfAborted();
  const games = await offline.recoverAfterCrash();
  signal.throwIfAborted();
  const deviceIds = offline.signedDevices.map(({ id }) => id);
  await restoreOfflineActivePointers({ games, deviceIds, offline, store, locationKey });
  signal.throwIfAborted();
  return games;
}

function closedFor(session: RangeSessionController, failure: unknown): LocationClosed {
  if (session.state === 'signedInOffline') return new LocationClosed(closedTexts.offline, failure);
  return new LocationClosed(failure === undefined ? closedTexts.notPrepared : closedTexts.refused, failure);
}

function isLetIn({ user }: RangeSessionController, { organizationId, locationId }: RangeOfflineScope): boolean {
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
