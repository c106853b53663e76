/*
 * Writes the cabinet, shelf and position of targets into the boards themselves and copies a place
 * into storage and the node list only after the board has confirmed it. One target goes through
 * `setPlacement`; a whole shelf goes through `applyAutoNumberingShelf`, which first clears the
 * boards concerned and then places them one by one. The shelf at work is kept in `begun` and in
 * storage from before the first write, so that `unfinishedShelf` can report a broken numbering and
 * `finishShelf` can complete it. Shelves are remembered by UID, because an address can change
 * hands between two attempts.
 */
import { pollUntil } from '@/core/async';
import { requireInRange, StateError, TimeoutError } from '@/core/errors';
import { unawaited } from '@/core/log';
import { targetCommands } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../data/client/hub-session';
import {
  type PlacedBoard,
  TargetHubException,
  TargetIdentity,
  type TargetNode,
  type TargetPlacement,
  type TargetStatus,
} from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { hasUid } from '../hub/inventory/target-hydration';
import { isPassing } from '../hub/inventory/target-reader';
import { type PinnedTarget, pinTarget } from '../hub/pinned-target';
import type { QuickCommands } from './quick-commands';
import { TargetAddresses } from './target-addresses';
import { requireStructurePlace } from './target-numbers';
import { TargetProvisioning } from './target-provisioning';
import type { TargetSettings } from './target-settings';

/**
 * Raising is polled every 180 ms; after 45 seconds the error names the targets that are still
 * pending.
 */
const raising = { everyMs: 180, withinMs: 45_000 };
const notReady = 'Target Hub ещё не готов к нумерации';

/**
 * The keys of `placements` are RS-485 addresses. Its values must all lie on the given cabinet and
 * shelf, each at a place of its own, or `applyAutoNumberingShelf` refuses the lot.
 */
interface NumberedShelf {
  readonly cabinet: number;
  readonly shelf: number;
  readonly placements: ReadonlyMap<number, TargetPlacement>;
}

/** What screens see and use of them. */
export interface ShownPlaces
  extends Pick<
    TargetPlaces,
    | 'setPlacement'
    | 'requireInStructure'
    | 'prepareTargetsForAutoNumbering'
    | 'applyAutoNumberingShelf'
    | 'unfinishedShelf'
    | 'finishShelf'
  > {
  readonly addresses: Pick<TargetAddresses, 'changeTargetAddress' | 'suggestFreeTargetAddress'>;
  readonly provisioning: Pick<TargetProvisioning, 'provisionFactoryTarget' | 'provisionTarget'>;
}

/** Where targets hang, on the bus and in the cabinets. Each board remembers its own place. */
export class TargetPlaces {
  readonly addresses: TargetAddresses;
  readonly provisioning: TargetProvisioning;
  private readonly hub: HubParts;
  private readonly commands: QuickCommands;
  private readonly settings: TargetSettings;
  /**
   * The shelf that was numbered last, until all its targets have their places. Those without one in here are to hang
   * nowhere. Whoever was hung by hand since is no part of it any more.
   */
  private begun: readonly PlacedBoard[] = [];

  constructor(hub: HubParts, { commands, settings }: { commands: QuickCommands; settings: TargetSettings }) {
    this.hub = hub;
    this.addresses = new TargetAddresses(hub);
    this.provisioning = new TargetProvisioning(hub, this.addresses);
    this.commands = commands;
    this.settings = settings;
    // A constructor cannot wait for storage, so `begun` stays empty and no unfinished shelf is
    // reported until this read is done.
    unawaited(this.recall(), 'find out whether a shelf was being numbered');
  }

  private async recall(): Promise<void> {
    const left = await this.hub.options.placements.readNumbering();
    // A numbering that began while storage was being read is newer than the answer, so it must not
    // be overwritten by it.
    if (this.begun.length === 0) this.begun = left;
  }

  async setPlacement(address: number, placement: TargetPlacement): Promise<void> {
    // `begun` knows boards by UID, so the address is translated before the write, while it still
    // leads to the board that was meant.
    const uid = this.hub.nodes.get(address)?.identity.uidHex;
    await this.place(address, placement, () => this.requireInStructure(placement));
    const others = this.begun.filter((board) => board.uid !== uid);
    // Storage is touched only if the board was part of the shelf: with three boards begun and one
    // of them hung by hand, two are kept.
    if (others.length < this.begun.length) await this.keep(others);
  }

  /** Fails where no target can hang. */
  requireInStructure(placement: TargetPlacement): void {
    requireStructurePlace(this.hub, placement);
  }

  /**
   * The check runs inside the audited work and before the door is entered, so a refused place
   * sends nothing to the board. `rewrite` passes no check, so places that it puts back are not
   * compared with the structure here.
   */
  private place(address: number, placement: TargetPlacement, check = () => {}): Promise<void> {
    const { cabinet, shelf, position } = placement;
    const details = { cabinet, shelf, position };
    return this.hub.door.audited({ kind: 'placement', address, details, placement }, async () => {
      check();
      await this.hub.door.enter(address, (session) => this.write(session, address, placement));
    });
  }

  /**
   * The order matters: local checks come first, then the board is written and questioned, and
   * storage and the node list follow last. When the board fails at any question, both still show
   * the place it had before.
   */
  private async write({ targets }: TargetHubSession, address: number, placement: TargetPlacement) {
    if (!this.hub.nodes.get(address)) throw new StateError(`Target ${address} not found`);
    const pin = this.pin(address, 'Подключение или мишень изменились во время записи размещения');
    this.addresses.requireFreePlace(placement, pin.uidHex);
    // This is awaited before SET_LOCATION goes out; if it fails, the board keeps its old place.
    await this.hub.options.placing({ uid: pin.uidHex, address, placement });
    const written = await pinned(pin, targets.setLocation(address, placement));
    if (written?.key !== placement.key) {
      throw new TargetHubException('Мишень вернула несовпадающее размещение после SET_LOCATION');
    }
    // The reply to the write is not enough: a separate question must give the same key again
    // before the place counts as stored.
    const stored = await pinned(pin, targets.getLocation(address));
    if (stored?.key !== placement.key) {
      throw new TargetHubException('GET_LOCATION не подтвердил запись размещения во Flash');
    }
    // The pin notices only changes that the hub knows of. Asking for the UID also finds a board
    // that was exchanged at the same address in the meantime.
    const { payload } = await pinned(pin, pin.session.command(address, targetCommands.getInfo));
    if (TargetIdentity.fromInfoPayload(address, payload).uidHex !== pin.uidHex) {
      throw new TargetHubException('После записи размещения по адресу отвечает другая мишень');
    }
    await this.hub.options.placements.write(pin.uidHex, stored);
    // The board may have changed while storage was being written. Without this second look the
    // place could be entered for whichever board has the address now.
    pin.require();
    this.hub.nodes.heard(address, { placement: stored });
  }

  /**
   * An `undefined` location takes the place away. Both the reply and the later reading must come
   * back without one before the stored placement is removed.
   */
  private clear(address: number): Promise<void> {
    return this.hub.door.audited({ kind: 'placement', address, details: { cleared: true } }, () =>
      this.hub.door.enter(address, async ({ targets }) => {
        const pin = this.pin(address, 'Подключение или мишень изменились во время очистки размещения');
        const written = await pinned(pin, targets.setLocation(address, undefined));
        const stored = await pinned(pin, targets.getLocation(address));
        if (written || stored) throw new TargetHubException('GET_LOCATION не подтвердил очистку размещения во Flash');
        await this.hub.options.placements.remove(pin.uidHex);
        this.hub.nodes.heard(address, { placement: undefined });
      }),
    );
  }

  private pin(address: number, changed: string): PinnedTarget {
    return pinTarget(this.hub, address, { unidentified: unavailable(address), changed });
  }

  // --- Numbering a shelf by hand

  /** Raises them all: then the order in which somebody lowers them is the order in which they hang. */
  async prepareTargetsForAutoNumbering(wanted: readonly number[]): Promise<void> {
    this.requireHub();
    // A repeated address is treated once, in the order of its first mention: 4, 7, 4 becomes 4, 7.
    const addresses = [...new Set(wanted)];
    if (addresses.length === 0) throw new TargetHubException('Нет мишеней для нумерации');
    // One sum stands for the whole group. If the targets count 2 and 0 stops at the start and 2
    // and 1 later, the sum goes from 2 to 3 and `goOn` throws.
    const stops = () => addresses.reduce((all, address) => all + this.commands.stopsOf(address), 0);
    const before = stops();
    const goOn = () => {
      if (stops() !== before) throw new TargetHubException('Подъём мишеней остановлен.');
    };
    try {
      await this.raiseAll(addresses, goOn);
    } catch (error) {
      // Whatever failed, failed because somebody has stopped them.
      goOn();
      throw error;
    }
  }

  /** `goOn` throws once somebody has stopped one of them. */
  private async raiseAll(addresses: readonly number[], goOn: () => void): Promise<void> {
    // Every target is checked before the first one moves, so one that is offline, faulty or busy
    // leaves the whole group as it stands.
    for (const address of addresses) {
      goOn();
      if (!this.requireIdentified(address).online) throw new TargetHubException(unavailable(address));
      const { operation } = await this.faultless(address);
      if (operation !== 'none') throw new TargetHubException(`Мишень RS-485 №${address} занята операцией`);
    }
    for (const address of addresses) {
      goOn();
      // A target that the node list already shows as raised gets no command, but `allRaised` still
      // asks it for a fresh status.
      if (!this.hub.nodes.get(address)?.status?.raised)
        await this.commands.runTargetCommand(address, targetCommands.raise);
    }
    await this.allRaised(new Set(addresses), goOn);
  }

  /**
   * A target leaves `pending` once it is both raised and idle, and is not asked again. A fault or
   * a stop ends the waiting at once instead of running into the time limit.
   */
  private async allRaised(pending: Set<number>, goOn: () => void): Promise<void> {
    const ask = async () => {
      for (const address of [...pending]) {
        goOn();
        const { operation, raised } = await this.faultless(address);
        if (operation === 'none' && raised) pending.delete(address);
      }
      // `undefined` asks for another round: with targets 3 and 5 and only 3 raised, one is still
      // pending.
      return pending.size === 0 || undefined;
    };
    // Only a timeout with targets still pending is reworded; faults, stops and other errors pass
    // through as they are.
    await pollUntil(ask, raising).catch((error) => {
      if (!(error instanceof TimeoutError) || pending.size === 0) throw error;
      throw new TargetHubException(
        `Не все мишени поднялись: ${[...pending].map((address) => `№${address}`).join(', ')}`,
      );
    });
  }

  private async faultless(address: number): Promise<TargetStatus> {
    const status = await this.settings.readTargetStatus(address);
    if (status.fault === 'none') return status;
    throw new TargetHubException(`Мишень RS-485 №${address} имеет ошибку`);
  }

  /**
   * Writes the whole shelf, or leaves it as it was. Gives the targets that do not answer: they get their places when
   * somebody finishes the shelf later, and keep them from nobody until then.
   */
  async applyAutoNumberingShelf({ cabinet, shelf, placements }: NumberedShelf): Promise<readonly PlacedBoard[]> {
    this.requireHub();
    requireInRange(cabinet, 1, 255, 'cabinet');
    requireInRange(shelf, 1, 255, 'shelf');
    const places = [...placements.values()];
    if (places.length === 0) throw new TargetHubException('Нет результатов нумерации для записи');
    if (places.some((place) => place.cabinet !== cabinet || place.shelf !== shelf)) {
      throw new TargetHubException('Результаты нумерации относятся к другой полке');
    }
    // Places are compared by key: three results with two distinct keys give 2 < 3 and are refused
    // before anything is written.
    if (new Set(places.map(({ key }) => key)).size < places.length) {
      throw new TargetHubException('В результатах нумерации есть одинаковые места');
    }
    for (const place of places) this.requireInStructure(place);
    // Boards that hang on this shelf now but are missing from the results lose their place. With
    // results for 4 and 5 and a shelf that holds 5 and 9, the affected addresses are 4, 5 and 9,
    // and 9 gets no placement.
    const hangsHere = [...this.hub.nodes.all.values()]
      .filter(({ placement }) => placement?.cabinet === cabinet && placement.shelf === shelf)
      .map(({ identity }) => identity.address);
    const affected = [...new Set([...placements.keys(), ...hangsHere])];
    return this.number(affected.map((address) => this.placed(address, placements.get(address))));
  }

  /**
   * Throws for an address without an identified board. All addresses pass through here before
   * `number` starts, so such a failure leaves the shelf untouched.
   */
  private placed(address: number, placement: TargetPlacement | undefined): PlacedBoard {
    return { uid: this.requireIdentified(address).identity.uidHex, address, placement };
  }

  /**
   * Replaces the remembered shelf in memory and in storage together. An empty list means that
   * nothing is left to finish.
   */
  private async keep(shelf: readonly PlacedBoard[]): Promise<void> {
    this.begun = shelf;
    await this.hub.options.placements.writeNumbering(shelf);
  }

  /** Of a shelf whose numbering broke off, or went past a target that answers again. */
  get unfinishedShelf(): TargetPlacement | undefined {
    // While a numbering runs, boards differ from their intended places as a matter of course, so
    // nothing is reported then.
    if (this.hub.traffic.isOccupied('numbering') || this.hub.connection.phase !== 'ready') return undefined;
    for (const { uid, placement } of this.unfinished) {
      const node = this.hub.nodes.answering(uid);
      // Boards that do not answer are passed over, since nothing could be written to them now. For
      // a board that is to hang nowhere, the place it still has tells which shelf is meant.
      if (node && node.placement?.key !== placement?.key) return placement ?? node.placement;
    }
    return undefined;
  }

  /** Gives its targets the places that they were to have. See `applyAutoNumberingShelf`. */
  async finishShelf(): Promise<readonly PlacedBoard[]> {
    this.requireHub();
    this.hub.traffic.requireFree();
    // With nothing left to finish, this writes to no board, empties `begun` and gives an empty
    // list.
    return this.number(this.unfinished);
  }

  /** A place that somebody else's board has taken since is lost to them. */
  private get unfinished(): readonly PlacedBoard[] {
    const numbered = new Set(this.begun.map(({ uid }) => uid));
    const others = this.hub.nodes.ordered.filter(({ identity }) => !numbered.has(identity.uidHex));
    // A board without a place puts `undefined` into this set. The filter below therefore looks for
    // a missing placement first, so that boards still to be cleared are not dropped.
    const taken = new Set(others.map(({ placement }) => placement?.key));
    return this.begun.filter(({ placement }) => !placement || !taken.has(placement.key));
  }

  private async number(shelf: readonly PlacedBoard[]): Promise<readonly PlacedBoard[]> {
    // Taken before anything is cleared, because clearing also removes the places from the node
    // list. This is what `undone` writes back.
    const before = shelf.map((board) => ({ ...board, placement: this.hub.nodes.ofBoard(board.uid)?.placement }));
    // `keep` is about to replace `begun`, and `undone` needs the earlier remainder to remember it
    // again.
    const left = this.begun;
    // Whoever captured the shelf may have the hub already.
    const release = this.hub.traffic.occupy('numbering');
    try {
      // The whole shelf is stored before the first board is touched, so `recall` can find it if
      // the program ends halfway.
      await this.keep(shelf);
      // The handler waits for the old layout to be written back before it throws, so the hub stays
      // occupied until the undoing is over too.
      const silent = await this.rewrite(shelf).catch(async (error) => {
        throw await this.undone(error, before, left);
      });
      await this.keep(silent);
      return silent;
    } finally {
      release();
    }
  }

  /** Gives those that did not answer. */
  private async rewrite(shelf: readonly PlacedBoard[]): Promise<readonly PlacedBoard[]> {
    // Holds the board objects themselves. Both rounds walk the same list, so a board that was
    // silent while being cleared is skipped when places are given.
    const silent = new Set<PlacedBoard>();
    const reach = async (board: PlacedBoard, write: (address: number) => Promise<void>) => {
      if (!silent.has(board) && !(await this.reach(board, write))) silent.add(board);
    };
    // Clearing comes first for the whole shelf. If 4 at position 1 and 5 at position 2 are to
    // swap, placing 4 at once would find position 2 still taken by 5.
    for (const board of shelf) await reach(board, (address) => this.clear(address));
    for (const board of shelf) {
      const { placement } = board;
      if (placement) await reach(board, (address) => this.place(address, placement));
    }
    return [...silent];
  }

  /** False: it does not answer, and the others may have the place that it had. */
  private async reach({ uid }: PlacedBoard, write: (address: number) => Promise<void>): Promise<boolean> {
    // Checked for each board, so that a lost hub breaks the shelf off instead of making the
    // remaining boards look silent.
    this.requireHub();
    const { nodes, connection } = this.hub;
    // The address is looked up by UID at each step, so a board that has moved to another address
    // since is still reached.
    const node = nodes.answering(uid);
    try {
      if (node) {
        await write(node.identity.address);
        return true;
      }
    } catch (error) {
      // A failure counts as silence if it is a passing one or the board has stopped answering, and
      // only while the hub is ready. Anything else goes up to `number`, which restores the old
      // layout.
      const isSilent = isPassing(error) || !nodes.answering(uid);
      if (!isSilent || connection.phase !== 'ready') throw error;
    }
    nodes.forgetPlace(uid);
    return false;
  }

  /** `left`: what an earlier numbering had left unfinished. */
  private async undone(
    cause: unknown,
    before: readonly PlacedBoard[],
    left: readonly PlacedBoard[],
  ): Promise<TargetHubException> {
    // Restoring takes the same two rounds as numbering. Boards that are silent now join those left
    // from before, so `finishShelf` can give them their old places later.
    try {
      const silent = await this.rewrite(before);
      await this.keep([...left, ...silent]);
      return new TargetHubException('Нумерация не записана: прежняя схема восстановлена', { cause });
    } catch {
      // If rewriting failed, `begun` still holds the new shelf, so it can be finished later.
      const text = 'Нумерация записана не полностью и не удалось восстановить прежнюю схему';
      return new TargetHubException(text, { cause });
    }
  }

  private requireHub(): void {
    const { session, phase } = this.hub.connection;
    if (!session || phase !== 'ready') throw new TargetHubException(notReady);
  }

  private requireIdentified(address: number): TargetNode {
    const node = this.hub.nodes.get(address);
    if (!node || !hasUid(node)) throw new TargetHubException(unavailable(address));
    return node;
  }
}

const unavailable = (address: number) => `Мишень RS-485 №${address} недоступна`;

/** What a board answers counts only while it is still the board that was meant. */
async function pinned<T>(pin: PinnedTarget, answer: Promise<T>): Promise<T> {
  // The request is already under way when it is passed in, so the pin is checked after the answer
  // only. A failed request is passed on without that check.
  const result = await answer;
  pin.require();
  return result;
}
