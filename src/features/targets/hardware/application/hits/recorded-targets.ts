import type { RangeTarget, TargetCabinet, TargetLayout } from '@/features/range/domain';
import { looseHardwareId, type TargetWhereabouts, TimedTargetTransition } from '../../domain';

interface RecordedPlace {
  readonly cabinet: TargetCabinet;
  readonly shelfNumber: number;
  readonly target: RangeTarget;
}

const ofLayouts = new WeakMap<TargetLayout, RecordedTargets>();

/** The targets of the range's structure on the server that hang on hubs. */
export class RecordedTargets {
  private readonly layout: TargetLayout;
  /** By the loose id of the target's board. */
  private readonly places = new Map<string, readonly RecordedPlace[]>();

  /** Always the same one for a structure. */
  static in(layout: TargetLayout): RecordedTargets {
    const known = ofLayouts.get(layout) ?? new RecordedTargets(layout);
    ofLayouts.set(layout, known);
    return known;
  }

  private constructor(layout: TargetLayout) {
    this.layout = layout;
    for (const cabinet of layout.cabinets) {
      for (const { shelfNumber, targets } of cabinet.shelves) {
        for (const target of targets) {
          const uid = looseHardwareId(target.hardwareUid);
          this.places.set(uid, [...(this.places.get(uid) ?? []), { cabinet, shelfNumber, target }]);
        }
      }
    }
  }

  /**
   * The server's target that moved: its hub, its place and its board all have to be as recorded. Where the place is not
   * known, as of a target that fell before it could say who it is, the board has to do.
   */
  find({ hubSerial, targetUid, cabinet, shelf, position }: TargetWhereabouts): RangeTarget | undefined {
    const uid = looseHardwareId(targetUid);
    const isThere = (place: RecordedPlace) =>
      position === undefined ||
      (place.cabinet.cabinetNumber === cabinet &&
        place.shelfNumber === shelf &&
        place.target.targetNumber === position);
    const places = uid === '' ? [] : (this.places.get(uid) ?? []);
    return places.findLast((place) => isSameHardware(place.cabinet.controllerReference, hubSerial) && isThere(place))
      ?.target;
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
