import { refusal } from '@/core/api';
import { SingleFlight } from '@/core/async';
import { unawaited } from '@/core/log';
import { ChangeNotifier, Pace, type Watchable } from '@/core/state';
import type { TargetLayout } from '@/features/range/domain';
import type { UntoldPlaceStore } from '../data/untold-place-store';
import { placeRefusal, placesOf, StructureIndex } from '../domain/structure-binding';
import { RecordedTargets } from '../hardware/application/hits/recorded-targets';
import type { TargetHub } from '../hardware/application/target-hub';
import type { PlacedBoard, TargetNode } from '../hardware/domain';
import type { BoardPlace, TargetManagementController } from './target-management-controller';

export interface UntoldBoard extends PlacedBoard {
  /** Why the server does not have it; nothing before it was asked. */
  readonly failure?: unknown;
  /** The structure that was known then. */
  readonly refusedBy?: TargetLayout | undefined;
}

interface UntoldPlacesInit {
  readonly hub: Watchable & Pick<TargetHub, 'link' | 'targets'>;
  readonly structure: Watchable &
    Pick<TargetManagementController, 'bindHardware' | 'layout' | 'state' | 'canConfigure'>;
  readonly store: Pick<UntoldPlaceStore, 'read' | 'write'>;
}

/**
 * What the server has still to learn of where boards hang. A board is noted before it is told another place or address,
 * so nothing that breaks off in between is forgotten. Where it hangs then, only the board itself can say: the server is
 * told when it and the hub are both in reach, and an older wish never overtakes a newer place. It is also told of boards
 * that nobody has placed here: a cabinet has hung elsewhere before, or the structure was made after its boards.
 */
export class UntoldPlaces extends ChangeNotifier {
  private readonly init: UntoldPlacesInit;
  private readonly pass = new SingleFlight<void>();
  private boards: ReadonlyMap<string, UntoldBoard> = new Map();
  /** Targets that move tell of themselves many times a second. */
  private readonly search = new Pace(() => this.noteFound());

  constructor(init: UntoldPlacesInit) {
    super();
    this.init = init;
  }

  /** Takes up what earlier runs of the console have left. */
  async start(): Promise<void> {
    const left = await this.init.store.read();
    this.boards = new Map([...left.map((board) => [board.uid, board] as const), ...this.boards]);
    this.init.hub.listen(() => {
      this.follow();
      this.search.tell();
    });
    this.init.structure.listen(this.search.tell);
    this.follow();
    this.search.tell();
    this.notify();
  }

  override dispose(): void {
    this.search.end();
    super.dispose();
  }

  /** What the operator should know of: not those that are being placed or told at this moment. */
  get open(): readonly UntoldBoard[] {
    const isAtWork = this.pass.busy || this.init.hub.targets.busyAddress !== undefined;
    return [...this.boards.values()].filter(({ failure }) => failure !== undefined || !isAtWork);
  }

  isUntold(uid: string): boolean {
    return this.boards.has(uid);
  }

  /** The server knows that the board hangs there: without that no hit counts. */
  private countsHits({ identity, placement }: TargetNode): boolean {
    const { hub, structure } = this.init;
    const { cabinet, shelf, position } = placement ?? {};
    const place = { hubSerial: hub.link.fleetInfo?.serialNumber, targetUid: identity.uidHex, cabinet, shelf, position };
    return structure.layout !== undefined && RecordedTargets.in(structure.layout).find(place) !== undefined;
  }

  /** Why no hit of it counts, for the operator. */
  hitsRefusal(node: TargetNode): string | undefined {
    if (this.countsHits(node)) return undefined;
    if (!node.placement) return 'Попадания не считаются: назначьте мишени место в её настройках';
    const refusal = placeRefusal(this.init.structure.layout, node.placement);
    return refusal ? `Попадания не считаются. ${refusal}` : 'Попадания пока не считаются: сервер не знает места мишени';
  }

  /** The board is about to hang, or to answer, elsewhere. Whoever was said to hang there does no more. */
  async note(board: PlacedBoard): Promise<void> {
    const others = [...this.boards].filter(([uid, other]) => uid !== board.uid && !isSamePlace(other, board));
    await this.keep(new Map([...others, [board.uid, board]]));
  }

  /** Completes when the server knows where the board hangs, and fails with what keeps it from that. */
  async told(uid: string): Promise<void> {
    await this.tell();
    const board = this.boards.get(uid);
    if (!board) return;
    // It was noted while others were being told.
    if (this.isDue(board)) return this.told(uid);
    throw board.failure ?? refusal('target_hub_away', 'Target Hub или мишень не на связи.');
  }

  /** Tells the server whatever it does not know yet. */
  async tell(): Promise<void> {
    await this.pass.run(() => this.tellAll());
    this.notify();
    this.follow();
    this.search.tell();
  }

  /** Boards that say that they hang where the server knows of none. */
  private noteFound(): void {
    const { hub, structure } = this.init;
    const isReady = hub.link.phase === 'ready' && hub.targets.busyAddress === undefined && structure.state === 'ready';
    if (this.disposed || !isReady || !structure.canConfigure || this.pass.busy) return;
    // Asked ten times a second, and mostly there is nothing to find.
    if (hub.targets.ordered.every((node) => this.countsHits(node))) return;
    const index = new StructureIndex(hub.link.fleetInfo?.serialNumber, hub.targets.ordered);
    const found = placesOf(structure.layout).flatMap((place): readonly PlacedBoard[] => {
      const { state, localControlTarget: board } = index.resolve(place);
      if (state !== 'provisional' || !board || this.isKnown(board, structure.layout)) return [];
      return [{ uid: board.identity.uidHex, address: board.identity.address, placement: board.placement }];
    });
    if (found.length === 0) return;
    const noted = this.keep(new Map([...this.boards, ...found.map((board) => [board.uid, board] as const)]));
    unawaited(
      noted.then(() => this.follow()),
      'note where targets hang',
      '[Target] ',
    );
  }

  /** A board that was refused is told again once there is another structure: it may have a place there now. */
  private isKnown({ identity }: TargetNode, layout: TargetLayout | undefined): boolean {
    const board = this.boards.get(identity.uidHex);
    return board !== undefined && (board.failure === undefined || board.refusedBy === layout);
  }

  private follow(): void {
    if (this.pass.busy || ![...this.boards.values()].some((board) => this.isDue(board))) return;
    unawaited(this.tell(), 'tell the server where the targets hang', '[Target] ');
  }

  /** The server was not asked yet, and can be. */
  private isDue(board: UntoldBoard): boolean {
    return board.failure === undefined && this.seen(board) !== undefined;
  }

  /** The board as the hub sees it. */
  private seen({ uid }: PlacedBoard): TargetNode | undefined {
    return this.settledTargets.find(({ identity }) => identity.uidHex === uid);
  }

  /** None while a board is being placed, or the hub is still looking for them. */
  private get settledTargets(): readonly TargetNode[] {
    const { link, targets } = this.init.hub;
    if (link.phase !== 'ready' || targets.busyAddress !== undefined) return [];
    return targets.ordered.filter(({ online }) => online);
  }

  /** Another board hangs in its place, and nobody sees this one any more. */
  private isReplaced(board: PlacedBoard): boolean {
    const isThere = (node: TargetNode) => node.placement?.key === board.placement?.key;
    return board.placement !== undefined && !this.seen(board) && this.settledTargets.some(isThere);
  }

  private async tellAll(): Promise<void> {
    if ([...this.boards.values()].some((board) => this.isReplaced(board))) {
      await this.keep(new Map([...this.boards].filter(([, board]) => !this.isReplaced(board))));
    }
    const present = new Map([...this.boards.values()].map((board) => [board, this.seen(board)] as const));
    if (![...present.values()].some((node) => node !== undefined)) return;
    this.notify();
    const places = [...present.values()].flatMap((node) => this.placeOf(node));
    await this.settle(present, await this.init.structure.bindHardware(places));
  }

  private placeOf(node: TargetNode | undefined): readonly BoardPlace[] {
    if (!node?.placement) return [];
    const { cabinet, shelf, position } = node.placement;
    return [
      {
        hubSerialNumber: this.init.hub.link.fleetInfo?.serialNumber ?? '',
        hardwareUid: node.identity.uidHex,
        rs485Address: node.identity.address,
        cabinetNumber: cabinet,
        shelfNumber: shelf,
        targetNumber: position,
      },
    ];
  }

  /** A board that hangs nowhere now has nothing to be told. What was noted anew meanwhile is still to be told. */
  private async settle(
    asked: ReadonlyMap<UntoldBoard, TargetNode | undefined>,
    failures: ReadonlyMap<string, unknown>,
  ): Promise<void> {
    const next = new Map(this.boards);
    const { layout: refusedBy } = this.init.structure;
    for (const [board, node] of asked) {
      if (!node || next.get(board.uid) !== board) continue;
      const failure = failures.get(board.uid);
      if (failure === undefined) next.delete(board.uid);
      else {
        const { address } = node.identity;
        next.set(board.uid, { uid: board.uid, address, placement: node.placement, failure, refusedBy });
      }
    }
    await this.keep(next);
  }

  private async keep(boards: ReadonlyMap<string, UntoldBoard>): Promise<void> {
    this.boards = boards;
    this.notify();
    await this.init.store.write([...boards.values()]);
  }
}

function isSamePlace(a: PlacedBoard, b: PlacedBoard): boolean {
  return a.placement !== undefined && a.placement.key === b.placement?.key;
}
