import type { RangeTarget, TargetCabinet, TargetLayout, TargetShelf } from '@/features/range/domain';
import { hubSerial, type TargetNode, TargetPlacement, uidForIndex } from '../hardware/domain';

/**
 * How sure it is which board hangs at a place of the structure. `exact`: server, hub and board agree. `provisional`: the
 * server knows of none, and one board says that it hangs there. `conflict`: they contradict each other. `unavailable`: the
 * board is not to be reached through this hub now. `unbound`: nobody names a board.
 */
export type TargetStructureBindingState = 'unbound' | 'unavailable' | 'conflict' | 'provisional' | 'exact';

export interface TargetStructureBinding {
  readonly state: TargetStructureBindingState;
  /** The board that may be moved from here: only when it is sure enough. */
  readonly localControlTarget?: TargetNode;
}

const noStructure = 'Сначала создайте структуру мишеней на вкладке «СТРУКТУРА».';

const unbound: TargetStructureBinding = { state: 'unbound' };
const unavailable: TargetStructureBinding = { state: 'unavailable' };
const conflict: TargetStructureBinding = { state: 'conflict' };

export interface StructurePlace {
  readonly cabinet: TargetCabinet;
  readonly shelf: TargetShelf;
  readonly target: RangeTarget;
}

/** In the order of their numbers. */
export function placesOf(layout: TargetLayout | undefined): readonly StructurePlace[] {
  const places = (layout?.cabinets ?? []).flatMap((cabinet) =>
    cabinet.shelves.flatMap((shelf) => shelf.targets.map((target) => ({ cabinet, shelf, target }))),
  );
  return places.sort(
    (a, b) =>
      a.cabinet.cabinetNumber - b.cabinet.cabinetNumber ||
      a.shelf.shelfNumber - b.shelf.shelfNumber ||
      a.target.targetNumber - b.target.targetNumber,
  );
}

/** The first place of the structure where a new board can hang: neither server nor hub know one there. */
export function freePlace(
  layout: TargetLayout | undefined,
  serial: string | undefined,
  nodes: readonly TargetNode[],
): TargetPlacement | undefined {
  const taken = new Set(nodes.map(({ placement }) => placement?.key));
  const isOfThisHub = ({ controllerReference }: TargetCabinet) =>
    ['', hubSerial(serial)].includes(hubSerial(controllerReference));
  for (const { cabinet, shelf, target } of placesOf(layout)) {
    const place = { cabinet: cabinet.cabinetNumber, shelf: shelf.shelfNumber, position: target.targetNumber };
    if (target.hardwareUid?.trim() || !isOfThisHub(cabinet)) continue;
    if (!taken.has(`${place.cabinet}:${place.shelf}:${place.position}`)) return new TargetPlacement(place);
  }
  return undefined;
}

/** Why no target can hang there, for whoever wants to hang one up. */
export function placeRefusal(layout: TargetLayout | undefined, placement: TargetPlacement): string | undefined {
  if (!layout) return undefined;
  const places = placesOf(layout);
  if (places.length === 0) return noStructure;
  const isThere = places.some(
    ({ cabinet, shelf, target }) =>
      cabinet.cabinetNumber === placement.cabinet &&
      shelf.shelfNumber === placement.shelf &&
      target.targetNumber === placement.position,
  );
  if (isThere) return undefined;
  const { cabinet, shelf, position } = placement;
  return `В структуре этой точки нет места ${cabinet}-${shelf}-${position}. Выберите другое.`;
}

/** The boards of one hub, looked up for one drawing of the structure. */
export class StructureIndex {
  private readonly hubSerial: string;
  private readonly byUid: Lookup;
  private readonly byAddress: Lookup;
  private readonly byPlace: Lookup;

  constructor(serial: string | undefined, nodes: readonly TargetNode[]) {
    this.hubSerial = hubSerial(serial);
    this.byUid = lookup(nodes, uidOf);
    this.byAddress = lookup(nodes, ({ identity }) => String(identity.address));
    this.byPlace = lookup(nodes, ({ placement }) => placement?.key);
  }

  resolve({ cabinet, shelf, target }: StructurePlace): TargetStructureBinding {
    const place = `${cabinet.cabinetNumber}:${shelf.shelfNumber}:${target.targetNumber}`;
    const cabinetHub = hubSerial(cabinet.controllerReference);
    const channel = target.controllerChannel?.trim() ?? '';
    if (!target.hardwareUid?.trim() && channel === '') return this.resolveUnrecorded(place, cabinetHub);
    if (this.hubSerial === '' || cabinetHub !== this.hubSerial) return unavailable;
    const uid = uidForIndex(target.hardwareUid);
    const address = /^\d+$/.test(channel) ? Number(channel) : 0;
    if (uid === null || !isAddress(address)) return conflict;
    return this.resolveRecorded(uid, String(address), place);
  }

  private resolveRecorded(uid: string, address: string, place: string): TargetStructureBinding {
    const [node, ...twins] = at(this.byUid, uid);
    const neighbours = [...at(this.byAddress, address), ...at(this.byPlace, place)];
    if (!node) return neighbours.some((other) => uidOf(other) !== undefined) ? conflict : unavailable;
    const isInPlace = String(node.identity.address) === address && node.placement?.key === place;
    const isAlone = twins.length === 0 && neighbours.every((other) => other === node);
    return isInPlace && isAlone ? { state: 'exact', localControlTarget: node } : conflict;
  }

  private resolveUnrecorded(place: string, cabinetHub: string): TargetStructureBinding {
    if (this.hubSerial === '') return unbound;
    if (cabinetHub !== '' && cabinetHub !== this.hubSerial) return unavailable;
    const [node, ...others] = at(this.byPlace, place);
    if (!node) return unbound;
    if (others.length > 0) return conflict;
    const uid = uidOf(node);
    const { address } = node.identity;
    if (!node.online || uid === undefined || !isAddress(address)) return unavailable;
    const isAlone = at(this.byUid, uid).length === 1 && at(this.byAddress, String(address)).length === 1;
    return isAlone ? { state: 'provisional', localControlTarget: node } : conflict;
  }
}

/** For a single target; whoever asks for many builds one index. */
export function resolveTargetStructureBinding(
  question: StructurePlace & { readonly hubSerial: string | undefined; readonly nodes: readonly TargetNode[] },
): TargetStructureBinding {
  return new StructureIndex(question.hubSerial, question.nodes).resolve(question);
}

type Lookup = ReadonlyMap<string, readonly TargetNode[]>;

function lookup(nodes: readonly TargetNode[], keyOf: (node: TargetNode) => string | undefined): Lookup {
  const found = new Map<string, TargetNode[]>();
  for (const node of nodes) {
    const key = keyOf(node);
    if (key === undefined) continue;
    const same = found.get(key);
    if (same) same.push(node);
    else found.set(key, [node]);
  }
  return found;
}

function at(lookup: Lookup, key: string): readonly TargetNode[] {
  return lookup.get(key) ?? [];
}

function uidOf({ identity }: TargetNode): string | undefined {
  return uidForIndex(identity.uidHex) ?? undefined;
}

function isAddress(address: number): boolean {
  return address >= 1 && address <= 254;
}
