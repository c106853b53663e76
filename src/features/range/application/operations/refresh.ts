/*
 * Brings the state of a location up to date and records in the shared context how far that got.
 * `refresh` shows stored devices first, then loads everything from the server; a failure goes to
 * `settle`, which chooses between `offlineReady` and `error`. `applyVerifiedOfflineDevices`
 * reaches `offlineReady` by another way, from a granted list of boards. Watchers learn of a change
 * through `notify`, which therefore follows the assignments.
 */
import { isForeignAnswer, mayUseCachedDevices, RangeApiException } from '@/core/api';
import { FormatError, StateError } from '@/core/errors';
import { mayAnswerLater } from '@/core/sync/refusals';
import type { Instant } from '@/core/time/instant';
import type { RangeDeviceRecord } from '@/features/range/domain';
import { incompleteData, type OperationsContext } from './context';

/** Loads the location. What the server refuses or cannot answer shows in the state and is not thrown. */
export async function refresh(context: OperationsContext): Promise<void> {
  context.state = context.hasLoaded ? 'refreshing' : 'loading';
  context.errorMessage = undefined;
  context.notify();
  try {
    context.access.requireVisibleLocation();
    await showStoredDevices(context);
    await loadLocation(context);
  } catch (error) {
    await settle(context, error);
  }
}

async function showStoredDevices(context: OperationsContext): Promise<void> {
  const isRestored = await context.devices.restoreOnce();
  if (!isRestored) return;
  // After an earlier full load the state stays `refreshing`; only a first load becomes usable from
  // the store.
  if (!context.hasLoaded) context.state = 'offlineReady';
  context.notify();
}

async function loadLocation(context: OperationsContext): Promise<void> {
  const { server, scope, access } = context;
  const [gameModes, firstPage] = await allSettledOrFirstFailure([
    server.listGameModes(scope),
    server.listGames(scope),
    context.reloadDevices(),
    access.may('operateGames') ? server.listPlayers(scope) : undefined,
  ]);
  // Assigned only after all calls have succeeded, so a failed refresh keeps the earlier modes and
  // games.
  context.gameModes = gameModes;
  context.games.showFirst(firstPage);
  context.hasLoaded = true;
  context.hasLookedForServer = true;
  context.isOutdated = false;
  context.state = 'ready';
  context.notify();
}

/** Waits for all of them, also when one fails; the failure that came first counts. */
async function allSettledOrFirstFailure<T extends readonly unknown[]>(work: readonly [...T]) {
  // `all` is waited for as well, so its rejection is handled while slower calls finish; returning
  // it then throws the first failure. Without the wait, a late `reloadDevices` could still be
  // running after `settle` has chosen a state.
  const all = Promise.all(work);
  await Promise.allSettled([...work, all]);
  return all;
}

async function settle(context: OperationsContext, error: unknown): Promise<void> {
  const isMalformed = error instanceof FormatError;
  context.hasLookedForServer = true;
  if (!isMalformed && !(error instanceof RangeApiException)) {
    context.notify();
    throw error;
  }
  context.isOutdated = mayAnswerLater(error);
  // Comes before `hasCache` is read, so the choice below sees what the denial has left.
  if (deniesAccess(error)) await context.devices.deny();
  context.errorMessage = isMalformed ? incompleteData : error.message;
  // A malformed answer gives `offlineReady` when there is a cache and `error` when there is none.
  const mayContinue = context.devices.hasCache && (isMalformed || mayUseCachedDevices(error));
  if (mayContinue) context.devices.isCached = true;
  context.state = mayContinue ? 'offlineReady' : 'error';
  context.notify();
}

const denials = [
  'authentication_required',
  'invalid_session',
  'session_expired',
  'forbidden',
  'organization_forbidden',
  'location_forbidden',
  'organization_not_found',
  'location_not_found',
];

function deniesAccess(error: unknown): boolean {
  // A foreign answer is no denial, even with status 403. Otherwise the status or the code is
  // enough: `location_not_found` denies whatever its status.
  if (!(error instanceof RangeApiException) || isForeignAnswer(error)) return false;
  return error.statusCode === 401 || error.statusCode === 403 || denials.includes(error.code);
}

/**
 * Takes the boards of a verified offline grant, unless the server's own list is at hand or was stored since. Which of
 * them may start is for the grant alone to say.
 */
export async function applyVerifiedOfflineDevices(
  context: OperationsContext,
  { devices, fetchedAt }: { devices: readonly RangeDeviceRecord[]; fetchedAt: Instant },
): Promise<void> {
  context.access.requireVisibleLocation();
  const granted = context.devices.offlineSnapshot(devices, fetchedAt);
  if (!granted) throw new StateError('Authenticated user is required for offline devices.');
  const stored = await context.devices.storedAfter(fetchedAt);
  // Checked after the wait above, because a load may have brought the server's list in the
  // meantime.
  if (context.mayBeOnline && context.devices.areFromServer) return;
  context.devices.showCached(stored ?? granted);
  context.state = 'offlineReady';
  context.notify();
  if (!stored) await context.devices.adopt(granted);
}
