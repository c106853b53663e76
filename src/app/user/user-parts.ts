/*
 * Builds the fleet controller, the queue towards the server and the store of offline games from
 * one RunScope. The fleet asks the session's server clock through callbacks, so it gets the state
 * of the clock at the time of the question. The fleet without storage is built by the same
 * function, from a copy of the run with an empty store put in.
 */
import { platformRangeNetworkAvailabilityChanges } from '@/core/network/availability';
import { UpdateServer } from '@/core/update/update-server';
import { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { ArmedBoards } from '@/features/devices/data/armed-boards';
import { HttpBoardFirmwareCatalog } from '@/features/firmware/data/http-board-firmware-catalog';
import { RangeOfflineCoordinator } from '@/features/offline/application/offline-coordinator';
import { RangeOutboxService } from '@/features/offline/application/outbox-service';
import type { RangeOfflineScope } from '@/features/offline/domain';
import type { Preferences } from '@/platform/ports';
import type { RunScope } from '../run-scope';

/** The uncertainty of a server clock that has not heard the server yet: a hundred years. */
const unknownUs = 3_155_760_000_000_000;

export function createFleet(run: RunScope): MultiKeloFleetController {
  const { platform, runningClock, boardClocks, maintenanceGate, pairingQuestions, armedBoards } = run;
  const { serverClock } = run.session;
  return new MultiKeloFleetController({
    ...platform,
    runningClock,
    boardClocks,
    firmwareCatalog: new HttpBoardFirmwareCatalog(new UpdateServer(platform.http, __UPDATE_ORIGIN__)),
    maintenanceGate,
    pairingQuestions,
    armedBoards,
    isServerClockUsable: () => serverClock.quality !== 'unavailable',
    serverNow: () => serverClock.nowUtc(),
    // A missing estimate falls back to the hundred years, while an estimate of 0 stays 0.
    serverClockUncertaintyUs: () => serverClock.estimatedUncertaintyUs ?? unknownUs,
  });
}

const nothingStored: Preferences = {
  get: async () => undefined,
  // Answers true though nothing is kept, so that a caller that checks the result goes on as after
  // a real write.
  set: async () => true,
  remove: async () => undefined,
};

/**
 * Knows nothing of before and keeps nothing. A gun that is live stands in another console's game for all that it knows,
 * so it stops none by itself.
 */
export function createFleetWithoutStorage(run: RunScope): MultiKeloFleetController {
  const platform = { ...run.platform, openPreferences: async () => nothingStored };
  // Built anew over the empty store, so that this fleet does not work on the ArmedBoards of the
  // run, which BoardGuard and the ordinary fleet share.
  const armedBoards = new ArmedBoards(platform.openPreferences);
  const fleet = createFleet({ ...run, platform, armedBoards });
  fleet.keepForGames({ all: new Set(), paused: new Set(), unread: new Set() });
  return fleet;
}

export function openOutbox({ platform, session }: RunScope): Promise<RangeOutboxService> {
  const availability = platformRangeNetworkAvailabilityChanges(platform.network);
  return RangeOutboxService.open({ platform, session, availability });
}

/**
 * The scope comes as a function because the store may be opened before a location is chosen; the
 * one from UserRuntime throws until then.
 */
export async function openOffline(
  { platform, session }: RunScope,
  scope: () => RangeOfflineScope,
): Promise<RangeOfflineCoordinator> {
  return RangeOfflineCoordinator.openFromBuildDefine({
    platform,
    session,
    appVersion: await appVersion(platform.info),
    scope,
    trustedKeysJson: __OFFLINE_TRUSTED_KEYS_JSON__,
  });
}

async function appVersion(info: RunScope['platform']['info']): Promise<string> {
  try {
    return (await info.package()).version;
  } catch {
    // Without this fallback, a platform that cannot tell its version would make openOffline
    // reject.
    return '1.0.0';
  }
}
