import type { RangeTarget, TargetCabinet, TargetLayout } from '@/features/range/domain';
import { looseHardwareId, type TargetWhereabouts, TimedTargetTransition } from '../../domain';

/** The targets of the range's structure on the server that hang on hubs. */
export class RecordedTargets {
  private readonly layout: TargetLayout;

  constructor(layout: TargetLayout) {
    this.layout = layout;
  }

  /**
   * The server's target that moved: its hub, its place and its board all have to be as recorded. Where the place is not
   * known, as of a target that fell before it could say who it is, the board has to do.
   */
  find({ hubSerial, targetUid, cabinet, shelf, position }: TargetWhereabouts): RangeTarget | undefined {
    if (!looseHardwareId(targetUid)) return undefined;
    const isThere = (recorded: number, told: number | undefined) => position === undefined || recorded === told;
    return this.cabinetsOf(hubSerial)
      .filter(({ cabinetNumber }) => isThere(cabinetNumber, cabinet))
      .flatMap(({ shelves }) => shelves)
      .filter(({ shelfNumber }) => isThere(shelfNumber, shelf))
      .flatMap(({ targets }) => targets)
      .findLast((target) => isThere(target.targetNumber, position) && isSameHardware(target.hardwareUid, targetUid));
  }

  /**
   * Keeps which target moved, as of now: it may hang elsewhere when that matters. One that nobody has recorded may hang
   * anywhere by the time it is.
   */
  identify(movement: TimedTargetTransition): TimedTargetTransition {
    const { hubSerial, targetUid } = movement;
    const nowhere = { cabinet: undefined, shelf: undefined, position: undefined };
    const isRecorded = this.find({ hubSerial, targetUid, ...nowhere }) !== undefined;
    const targetId = this.find(movement)?.id;
    return new TimedTargetTransition({ ...movement, ...(isRecorded ? { targetId } : nowhere) });
  }

  /** The boards that a game can hit. One that is being repaired is not waited for. */
  activeUids(hubSerial: string | undefined): ReadonlySet<string> {
    const targets = this.cabinetsOf(hubSerial).flatMap(({ shelves }) => shelves.flatMap((shelf) => shelf.targets));
    const active = targets.filter(({ status }) => status === 'active');
    return new Set(active.map(({ hardwareUid }) => looseHardwareId(hardwareUid)).filter((uid) => uid !== ''));
  }

  private cabinetsOf(hubSerial: string | undefined): readonly TargetCabinet[] {
    return this.layout.cabinets.filter(({ controllerReference }) => isSameHardware(controllerReference, hubSerial));
  }
}

function isSameHardware(a: string | undefined, b: string | undefined): boolean {
  return looseHardwareId(a) !== '' && looseHardwareId(a) === looseHardwareId(b);
}
