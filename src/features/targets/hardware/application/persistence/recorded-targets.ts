import type { RangeTarget, TargetCabinet, TargetLayout } from '@/features/range/domain';
import { looseHardwareId, type TimedTargetTransition } from '../../domain';

/** The targets of the range's structure on the server that hang on hubs. */
export class RecordedTargets {
  private readonly layout: TargetLayout;

  constructor(layout: TargetLayout) {
    this.layout = layout;
  }

  /** The server's target that moved: its hub, its place and its board all have to be as recorded. */
  find({ hubSerial, targetUid, cabinet, shelf, position }: TimedTargetTransition): RangeTarget | undefined {
    if (!looseHardwareId(targetUid)) return undefined;
    return this.cabinetsOf(hubSerial)
      .filter(({ cabinetNumber }) => cabinetNumber === cabinet)
      .flatMap(({ shelves }) => shelves)
      .filter(({ shelfNumber }) => shelfNumber === shelf)
      .flatMap(({ targets }) => targets)
      .findLast((target) => target.targetNumber === position && isSameHardware(target.hardwareUid, targetUid));
  }

  /** The boards that a game can hit. One that is being repaired is not waited for. */
  activeUids(hubSerial: string): ReadonlySet<string> {
    const targets = this.cabinetsOf(hubSerial).flatMap(({ shelves }) => shelves.flatMap((shelf) => shelf.targets));
    const active = targets.filter(({ status }) => status === 'active');
    return new Set(active.map(({ hardwareUid }) => looseHardwareId(hardwareUid)).filter((uid) => uid !== ''));
  }

  private cabinetsOf(hubSerial: string | undefined): readonly TargetCabinet[] {
    return this.layout.cabinets.filter(({ controllerReference }) => isSameHardware(controllerReference, hubSerial));
  }
}

export function isSameHardware(a: string | undefined, b: string | undefined): boolean {
  return looseHardwareId(a) !== '' && looseHardwareId(a) === looseHardwareId(b);
}
