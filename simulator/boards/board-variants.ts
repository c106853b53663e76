import type { BoardConnection } from '@/platform/board-connection';
import { publishedVersions } from '../server/updates/update-server';

/** What a board can do depends on its age and firmware. */
export interface BoardAbilities {
  readonly firmwareVersion: string;
  readonly limitsAccess: BoardConnection['limitsAccess'];
  readonly initialShots: boolean;
  /** It keeps its shots with their times, instead of only counting them. */
  readonly shotRing: boolean;
}

const current: BoardAbilities = {
  firmwareVersion: publishedVersions.boards.installed,
  limitsAccess: 'readWrite',
  initialShots: true,
  shotRing: true,
};
const oldFirmware = { ...current, firmwareVersion: '10.5.0', initialShots: false };

export const boardVariants = {
  current,
  oldFirmware,
  countersOnly: { ...current, shotRing: false },
  noReadBack: { ...oldFirmware, limitsAccess: 'writeOnly', shotRing: false },
  noLimits: { ...oldFirmware, limitsAccess: 'none', shotRing: false },
} as const satisfies Record<string, BoardAbilities>;

export type BoardVariant = keyof typeof boardVariants;
