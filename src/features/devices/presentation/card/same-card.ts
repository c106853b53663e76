import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { CompactDeviceCardProps } from './card-inputs';

/** What changes with every word from a board and shows on no card. */
const unseen = { lastSeenAt: undefined, statistics: undefined } as const satisfies Partial<
  Record<keyof KeloDeviceSnapshot, undefined>
>;

/** A card that would look the same is not drawn again. */
export function sameCard(before: CompactDeviceCardProps, now: CompactDeviceCardProps): boolean {
  const { device: seen, ...others } = before;
  const { device, ...nowOthers } = now;
  return isAlike({ ...seen, ...unseen }, { ...device, ...unseen }, isAlike) && isAlike(others, nowOthers, isAlike);
}

/** Equal, or records with equal fields. */
export function isAlike(a: unknown, b: unknown, same: (a: unknown, b: unknown) => boolean = Object.is): boolean {
  if (Object.is(a, b)) return true;
  if (!isRecord(a) || !isRecord(b)) return false;
  return [...new Set([...Object.keys(a), ...Object.keys(b)])].every((key) => same(a[key], b[key]));
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}
