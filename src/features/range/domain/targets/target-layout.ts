/*
 * Models cabinets of shelves of targets, and the size of a structure still to be made. JSON is
 * read from the outside in, but objects are built from the inside out: a shelf's targets exist
 * before the shelf is checked, and its shelves before the cabinet. Numbers and ids are checked for
 * repeats within their parent, and `TargetLayout` then checks ids across the whole tree. Writing
 * walks the same tree through the nested `toJson` methods.
 */
import { ArgumentError } from '@/core/errors';
import { Fields, layoutFamily } from '@/core/json';
import {
  boundedInt,
  type Check,
  instantOpt,
  kept,
  list,
  rawId,
  record,
  text,
  textOpt,
  withDefault,
} from '@/core/record';
import { formatUtcMilliseconds } from '@/core/time/instant';
import { positiveNumber, RangeTarget, TargetAvailability } from './target';

/** Refuses the first repeated value, with the message that names what must be unique. */
function unique(message: string): (value: string | number) => void {
  // The set lives as long as the returned function, so a call to `unique` marks the scope: values
  // are compared only if they go through the same function.
  const seen = new Set<string | number>();
  return (value) => {
    if (seen.has(value)) throw new ArgumentError(message);
    seen.add(value);
  };
}

/** A list whose items have numbers and ids of their own within their place. */
function numbered<T extends { id: string }>(kind: string, place: string, numberOf: (item: T) => number) {
  const check: Check<readonly T[]> = (items, name) => {
    // Made anew at each check. Were they made outside it, number 1 on a second shelf would clash
    // with number 1 on the first.
    const number = unique(`${kind} numbers must be unique within a ${place}.`);
    const id = unique(`${kind} ids must be unique within a ${place}.`);
    for (const item of items) {
      // The number goes first, so an item that repeats both is reported by its number.
      number(numberOf(item));
      id(item.id);
    }
    return list<T>()(items, name);
  };
  return check;
}

const shelf = {
  id: rawId,
  shelfNumber: positiveNumber,
  displayName: text(190),
  status: kept<TargetAvailability>(),
  targets: numbered('Target', 'shelf', (target: RangeTarget) => target.targetNumber),
};

export class TargetShelf extends record(shelf) {
  /**
   * Uses the class name and not `this`, as do the other `fromJson` methods here, because `each`
   * receives them as bare functions.
   */
  static fromJson(json: unknown): TargetShelf {
    const fields = new Fields(json, layoutFamily, 'shelf');
    return new TargetShelf({
      id: fields.text('id'),
      shelfNumber: fields.int('shelf_number'),
      displayName: fields.text('display_name'),
      status: TargetAvailability.fromWire(fields.textOr('status', 'active')),
      targets: each(fields, 'targets', RangeTarget.fromJson),
    });
  }

  toJson() {
    return {
      id: this.id,
      shelf_number: this.shelfNumber,
      display_name: this.displayName,
      status: TargetAvailability.toWire(this.status),
      targets: this.targets.map((target) => target.toJson()),
    };
  }
}

/**
 * Shelves may be left out when a cabinet is built in code, but `fromJson` insists on a list, even
 * an empty one.
 */
const cabinet = {
  id: rawId,
  cabinetNumber: positiveNumber,
  displayName: text(190),
  shelves: withDefault(
    numbered('Shelf', 'cabinet', (shelf: TargetShelf) => shelf.shelfNumber),
    [],
  ),
  controllerReference: textOpt(190),
  firmwareVersion: textOpt(64),
  lastSeenAt: instantOpt,
  status: kept<TargetAvailability>(),
};

/** A cabinet of targets, driven by the hub whose serial number is its `controllerReference`. */
export class TargetCabinet extends record(cabinet) {
  static fromJson(json: unknown): TargetCabinet {
    const fields = new Fields(json, layoutFamily, 'cabinet');
    return new TargetCabinet({
      id: fields.text('id'),
      cabinetNumber: fields.int('cabinet_number'),
      displayName: fields.text('display_name'),
      status: TargetAvailability.fromWire(fields.textOr('status', 'active')),
      controllerReference: fields.textOpt('controller_reference'),
      firmwareVersion: fields.textOpt('firmware_version'),
      lastSeenAt: fields.timeOpt('last_seen_at'),
      shelves: each(fields, 'shelves', TargetShelf.fromJson),
    });
  }

  get targetCount(): number {
    return this.shelves.reduce((count, shelf) => count + shelf.targets.length, 0);
  }

  /**
   * An absent reference or firmware version is written as null, while an absent time is undefined
   * and drops out of the JSON text. Both read back as absent.
   */
  toJson() {
    return {
      id: this.id,
      cabinet_number: this.cabinetNumber,
      display_name: this.displayName,
      controller_reference: this.controllerReference ?? null,
      firmware_version: this.firmwareVersion ?? null,
      status: TargetAvailability.toWire(this.status),
      last_seen_at: this.lastSeenAt === undefined ? undefined : formatUtcMilliseconds(this.lastSeenAt),
      shelves: this.shelves.map((shelf) => shelf.toJson()),
    };
  }
}

function checkedCabinets(cabinets: readonly TargetCabinet[]): readonly TargetCabinet[] {
  const number = unique('Cabinet numbers must be unique.');
  const cabinetId = unique('Cabinet ids must be unique.');
  // Made outside the loops so that shelf and target ids are remembered across cabinets. Shelf and
  // target numbers are not checked here, since they may repeat under different parents.
  const shelfId = unique('Shelf ids must be globally unique.');
  const targetId = unique('Target ids must be globally unique.');
  for (const cabinet of cabinets) {
    number(cabinet.cabinetNumber);
    cabinetId(cabinet.id);
    for (const shelf of cabinet.shelves) {
      shelfId(shelf.id);
      for (const target of shelf.targets) targetId(target.id);
    }
  }
  // A frozen copy, so adding to the caller's array later can't bring in a cabinet that was not
  // checked.
  return Object.freeze([...cabinets]);
}

/** The target structure of a location: cabinets of numbered shelves of numbered targets. */
export class TargetLayout {
  readonly cabinets: readonly TargetCabinet[];

  constructor({ cabinets }: { cabinets: readonly TargetCabinet[] }) {
    this.cabinets = checkedCabinets(cabinets);
  }

  static fromJson(json: unknown): TargetLayout {
    const fields = new Fields(json, layoutFamily, 'target.layout');
    return new TargetLayout({ cabinets: each(fields, 'cabinets', TargetCabinet.fromJson) });
  }

  toJson() {
    return { cabinets: this.cabinets.map((cabinet) => cabinet.toJson()) };
  }
}

/** The entries check their own shape and name it in their messages. */
function each<T>(fields: Fields, key: string, read: (json: unknown) => T): T[] {
  const entries = fields.raw(key);
  // A missing list is refused too; there is no default to an empty one.
  if (!Array.isArray(entries)) throw fields.fault('list', key);
  // `map` also hands over the index and the array, so a `read` with a second parameter would
  // receive the index there.
  return entries.map(read);
}

const template = {
  cabinetCount: count(32),
  shelvesPerCabinet: count(32),
  targetsPerShelf: count(64),
};

/**
 * A function declaration, so it is hoisted and `template` above can call it while the module
 * loads.
 */
function count(max: number): Check<number> {
  return (value, name) => boundedInt(value, 1, max, name);
}

/** The size of a structure that the server is to lay out. */
export class TargetLayoutTemplate extends record(template) {
  constructor(init: { cabinetCount: number; shelvesPerCabinet: number; targetsPerShelf: number }) {
    super(init);
    // The single limits alone would allow 32 × 32 × 64 = 65,536 targets, so the product has a
    // limit of its own. It can be worked out only after `super` has set the counts.
    if (this.totalTargets > 4096) throw new ArgumentError('must not exceed 4096', 'totalTargets', this.totalTargets);
  }

  get totalTargets(): number {
    return this.cabinetCount * this.shelvesPerCabinet * this.targetsPerShelf;
  }

  toJson() {
    return {
      cabinet_count: this.cabinetCount,
      shelves_per_cabinet: this.shelvesPerCabinet,
      targets_per_shelf: this.targetsPerShelf,
    };
  }
}
