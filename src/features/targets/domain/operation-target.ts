import type { TargetLayout } from '@/features/range/domain';
import { looseHardwareId, type TargetOperationAuditEvent } from '../hardware/domain';

/** The target of the server's structure that an operation on the hardware was about, by its board, address or place. */
export function resolveTargetOperationId(
  layout: TargetLayout | undefined,
  operation: TargetOperationAuditEvent,
): string | undefined {
  const { kind, address, placement } = operation;
  if (!layout || kind === 'hubFirmware') return undefined;
  const hub = looseHardwareId(operation.hubSerialNumber);
  const uid = looseHardwareId(operation.targetUid);
  let atPlace: string | undefined;
  let atAddress: string | undefined;
  for (const { cabinetNumber, controllerReference, shelves } of layout.cabinets) {
    const own = looseHardwareId(controllerReference);
    if (hub !== '' && own !== '' && own !== hub) continue;
    for (const { shelfNumber, targets } of shelves) {
      const isOnShelf = placement?.cabinet === cabinetNumber && placement.shelf === shelfNumber;
      for (const { id, targetNumber, hardwareUid, controllerChannel } of targets) {
        const recorded = looseHardwareId(hardwareUid);
        if (uid !== '' && recorded === uid) return id;
        // A new board takes an empty place, not that of another one.
        const isFree = kind !== 'provision' || recorded === '';
        if (isOnShelf && placement.position === targetNumber && isFree) atPlace = id;
        if (address !== undefined && controllerChannel === String(address)) atAddress = id;
      }
    }
  }
  return kind === 'provision' ? atPlace : (atAddress ?? atPlace);
}
