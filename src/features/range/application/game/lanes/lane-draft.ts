/*
 * Makes a draft with a single lane from a game profile and a device, under a new request id on
 * each call. Seconds become milliseconds, 90 giving 90000, while a missing time limit stays
 * undefined.
 */
import type { GameProfile } from '@/features/games/domain';
import {
  type ClientIdGenerator,
  GameRuleOverrides,
  type RangeDeviceRecord,
  RangeGameDraft,
  RangeGameFinanceDraft,
  RangeGameLaneDraft,
} from '@/features/range/domain';

/**
 * The lane comes last and is cut first: after a name of 185 characters and the separator, only
 * «Ру» of «Рубеж 3» remains.
 */
const maxTitleLength = 190;

/** The game that a person bought, on one lane. The board is armed without a countdown. */
export function laneDraft(profile: GameProfile, device: RangeDeviceRecord, ids: ClientIdGenerator): RangeGameDraft {
  const { laneNumber } = device;
  const lane = laneNumber === undefined ? device.displayName : `Рубеж ${laneNumber}`;
  return new RangeGameDraft({
    clientRequestId: ids.nextRequestId(),
    title: `${profile.name} · ${lane}`.slice(0, maxTitleLength),
    rules: new GameRuleOverrides({
      shotLimit: profile.shots,
      timeLimitMs: profile.timeSeconds === undefined ? undefined : profile.timeSeconds * 1000,
      finishRule: 'firstLimit',
      countdownMs: 0,
    }),
    finance: new RangeGameFinanceDraft({ priceAmountMinor: profile.priceAmountMinor, currency: profile.currency }),
    semiAutomaticOnly: profile.semiAutomaticOnly,
    lanes: [new RangeGameLaneDraft({ deviceId: device.id, laneNumber })],
  });
}
