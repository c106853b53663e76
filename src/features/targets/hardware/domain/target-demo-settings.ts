import { isObject } from '@/core/json';

export type TargetDemoMode = 'sequential' | 'exhibition' | 'randomRange';

/**
 * The hub may still play, and is not there to say so. `stopsLater`: somebody wants the end, and the hub is told first of
 * all when it is back.
 */
export type UnseenDemonstration = 'goesOn' | 'stopsLater';

/** How the hub shows the targets to visitors. */
export interface TargetDemoSettings {
  readonly startDelayMs: number;
  readonly betweenRaisesMs: number;
  readonly allRaisedHoldMs: number;
  readonly betweenLowersMs: number;
  readonly allLoweredHoldMs: number;
  readonly mode: TargetDemoMode;
}

export const defaultTargetDemoSettings: TargetDemoSettings = {
  startDelayMs: 0,
  betweenRaisesMs: 500,
  allRaisedHoldMs: 3000,
  betweenLowersMs: 500,
  allLoweredHoldMs: 1000,
  mode: 'sequential',
};

/** In the order in which the hub takes them. */
export const targetDemoDelays = [
  'startDelayMs',
  'betweenRaisesMs',
  'allRaisedHoldMs',
  'betweenLowersMs',
  'allLoweredHoldMs',
] as const satisfies readonly (keyof TargetDemoSettings)[];
export type TargetDemoDelay = (typeof targetDemoDelays)[number];

export const maxTargetDemoDelayMs = 60_000;

export function delaysMs(settings: TargetDemoSettings): readonly number[] {
  return targetDemoDelays.map((delay) => settings[delay]);
}

/** Reads what was stored; whatever is unusable counts as the default. */
export function targetDemoSettingsOf(json: unknown): TargetDemoSettings {
  if (!isObject(json)) return defaultTargetDemoSettings;
  const delays = targetDemoDelays.map((delay) => [delay, delayOf(json[delay]) ?? defaultTargetDemoSettings[delay]]);
  const { mode } = json;
  return {
    ...(Object.fromEntries(delays) as Record<TargetDemoDelay, number>),
    mode: mode === 'exhibition' || mode === 'randomRange' ? mode : 'sequential',
  };
}

function delayOf(value: unknown): number | undefined {
  if (typeof value !== 'number' || !Number.isFinite(value)) return undefined;
  return Math.min(Math.max(Math.trunc(value), 0), maxTargetDemoDelayMs);
}
