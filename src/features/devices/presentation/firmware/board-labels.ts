import { orDash } from '@/core/text';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { normalizeFirmwareVersion } from '@/features/firmware/domain';

export function firmwareVersionLabel(version: string | undefined): string {
  return orDash(normalizeFirmwareVersion(version ?? ''));
}

/** What kind of board it is, or what it calls itself. */
export function modelLabel({ model, name }: KeloDeviceSnapshot): string {
  return model?.trim() || name;
}
