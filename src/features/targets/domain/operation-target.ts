import type { TargetLayout } from '@/features/range/domain';
import { looseHardwareId, type TargetOperationAuditEvent } from '../hardware/domain';
import { placesOf, type StructurePlace } from './structure-binding';

/** The target of the server's structure that an operation on the hardware was about, by its board, address or place. */
export function resolveTargetOperationId(
  layout: TargetLayout | undefined,
  { kind, hubSerialNumber, targetUid, address, placement }: TargetOperationAuditEvent,
): string | undefined {
  if (kind === 'hubFirmware') return undefined;
  const places = placesOf(layout).filter(mayBeOf(hubSerialNumber));
  const uid = looseHardwareId(targetUid);
  const recordedUid = ({ target }: StructurePlace) => looseHardwareId(target.hardwareUid);
  const byBoard = places.find((place) => uid !== '' && recordedUid(place) === uid);
  if (byBoard) return byBoard.target.id;
  const here = places.filter(
    ({ cabinet, shelf, target }) =>
      placement?.cabinet === cabinet.cabinetNumber &&
      placement.shelf === shelf.shelfNumber &&
      placement.position === target.targetNumber,
  );
  // A new board takes an empty place, not that of another one.
  if (kind === 'provision') return here.find((place) => recordedUid(place) === '')?.target.id;
  const byAddress = places.find(({ target }) => address !== undefined && target.controllerChannel === String(address));
  return (byAddress ?? here[0])?.target.id;
}

/** A cabinet whose hub nobody has named may hang on any. */
function mayBeOf(hubSerialNumber: string | undefined): (place: StructurePlace) => boolean {
  const hub = looseHardwareId(hubSerialNumber);
  return ({ cabinet }) => hub === '' || ['', hub].includes(looseHardwareId(cabinet.controllerReference));
}
