import { isUnreachable, RangeApiException } from '@/core/api';
import { StateError } from '@/core/errors';
import type { GameProfile } from '@/features/games/domain';
import {
  ClientIdGenerator,
  GameRuleOverrides,
  type RangeDeviceRecord,
  RangeGameDraft,
  RangeGameFinanceDraft,
  RangeGameLaneDraft,
} from '@/features/range/domain';
import { type DuelSetup, deviceBlockedReason, type Participants } from './participants';

const countdownMs = 3000;
/** Two customers stand there: if the server does not answer by then the duel is played without it. */
const patienceMs = 5000;

/** Ends when both boards are armed and the duel runs. */
export async function launchDuel(setup: DuelSetup, profile: GameProfile, chosen: Participants): Promise<void> {
  if (setup.orchestrator.hasActiveGame) throw new StateError('Сначала завершите текущую игру.');
  const devices = chosen.map((id) => requireParticipant(setup, id));
  if (devices.length !== 2) throw new StateError('Выберите ровно два привода.');
  const { operations, orchestrator } = setup;
  if (operations.mayBeOnline && (await startOnServer(setup, profile, devices))) return;
  await orchestrator.createAndStartOffline(duelDraft(profile, devices));
}

/**
 * False: it does not answer, or does not know yet that the boards' last games are over. A game that it may have made all
 * the same is cancelled when it is back.
 */
async function startOnServer(
  { orchestrator }: DuelSetup,
  profile: GameProfile,
  devices: readonly RangeDeviceRecord[],
): Promise<boolean> {
  // What the server last said may be older than the end of the boards' games: it decides again at the start.
  const allowAuthoritativeDeviceBusyCheck = devices.some((device) => !device.readyForGame);
  try {
    await orchestrator.createAndStart(duelDraft(profile, devices), { allowAuthoritativeDeviceBusyCheck, patienceMs });
    return true;
  } catch (error) {
    if (isUnreachable(error) || isDeviceBusy(error)) return false;
    throw error;
  }
}

/** The boards themselves are here, and free. */
function isDeviceBusy(error: unknown): boolean {
  return error instanceof RangeApiException && error.code === 'device_busy';
}

function requireParticipant(setup: DuelSetup, deviceId: string): RangeDeviceRecord {
  const device = setup.operations.devices.find(({ id }) => id === deviceId);
  if (!device) throw new StateError('Один из выбранных приводов больше не привязан к точке.');
  const reason = deviceBlockedReason(setup, device);
  if (reason !== undefined) throw new StateError(`${device.displayName}: ${reason}.`);
  return device;
}

function duelDraft(profile: GameProfile, devices: readonly RangeDeviceRecord[]): RangeGameDraft {
  const { name, shots, timeSeconds, priceAmountMinor, currency, semiAutomaticOnly } = profile;
  return new RangeGameDraft({
    clientRequestId: new ClientIdGenerator().nextRequestId(),
    title: `Дуэль · ${name}`,
    rules: new GameRuleOverrides({
      shotLimit: shots,
      timeLimitMs: timeSeconds === undefined ? undefined : timeSeconds * 1000,
      finishRule: 'firstLimit',
      countdownMs,
    }),
    finance: new RangeGameFinanceDraft({ priceAmountMinor, currency }),
    semiAutomaticOnly,
    lanes: devices.map(
      ({ id, laneNumber, displayName }) =>
        new RangeGameLaneDraft({ deviceId: id, laneNumber, playerLabel: displayName }),
    ),
  });
}
