/*
 * Keeps track of which bus addresses are free and moves a board from one address to another. A
 * move is checked against the known nodes and then against the bus itself, before the board is
 * given its address and told to keep it. The board's UID is noted in the placements before the
 * first write and removed after success, so a move that broke off leaves a trace. Whoever finds
 * that trace later lets the board confirm the address at which it answers now.
 */
import { SingleFlight } from '@/core/async';
import { TimeoutError } from '@/core/errors';
import { unawaited } from '@/core/log';
import { type TargetGatewayStatus, targetCapabilities, targetCommands } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../data/client/hub-session';
import {
  TargetCommandException,
  TargetHubException,
  TargetIdentity,
  type TargetNode,
  type TargetPlacement,
} from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { silenceOf } from '../hub/pinned-target';
import { requireAddress } from './target-numbers';

const uidLength = 12;
const infoLength = 22;
/**
 * Index of the byte in which a GET_INFO reply repeats the address of the target that sent it.
 */
const addressInInfo = 5;
const notReady = 'Target Hub сейчас не готов';
const noAddressChange = 'Эта версия прошивки мишени не поддерживает смену RS-485 адреса';

/** The answer was lost: the target may have done it all the same. */
const ambiguous: ReadonlySet<TargetGatewayStatus> = new Set(['timeout', 'cancelled', 'expired', 'ioError']);

type Board = Pick<TargetIdentity, 'uid' | 'uidHex'>;

interface AddressOrder {
  readonly from: number;
  readonly to: number;
  /** What the operator reads when another board answers there, or none. */
  readonly unheard: string;
  readonly unkept: string;
}

/** The addresses of the bus: who answers where, and moving a board to another one. */
export class TargetAddresses {
  private readonly hub: HubParts;
  private readonly settling = new SingleFlight<void>();

  constructor(hub: HubParts) {
    this.hub = hub;
  }

  /** The first one that can be given to a target. */
  suggestFreeTargetAddress({ excludingAddress }: { readonly excludingAddress?: number } = {}): number | undefined {
    for (let address = 1; address <= 254; address += 1) {
      // The excluded address counts as available even if it is taken. With targets at 1, 2 and 3,
      // excluding 2 gives 2, and without it the answer is 4.
      if (address === excludingAddress || this.isFree(address)) return address;
    }
    return undefined;
  }

  /** A place that an old hub keeps for a target that nobody has ever seen is no target. */
  isFree(address: number): boolean {
    const node = this.hub.nodes.get(address);
    // Address 1 counts as free when its node is offline and has no UID. At any other address a
    // known node blocks it, also when offline.
    return !node || (address === 1 && !node.online && node.identity.uid.length === 0);
  }

  /** Refused where another target says that it hangs there. `consequence`: what follows from that. */
  requireFreePlace(placement: TargetPlacement, uidHex: string, consequence = ''): void {
    const other = this.collision(placement, uidHex);
    if (!other) return;
    const { cabinet, shelf, position } = placement;
    const place = `Шкаф ${cabinet}, полка ${shelf}, позиция ${position}`;
    // An offline target still holds its place, since it may only be without power. The operator is
    // therefore told how to have it forgotten.
    const ifGone = other.online ? '' : '. Она не отвечает: если её сняли, нажмите «Повторить опрос»';
    throw new TargetHubException(`${place} уже заняты мишенью №${other.identity.address}${consequence}${ifGone}`);
  }

  private collision(placement: TargetPlacement, uidHex: string): TargetNode | undefined {
    return [...this.hub.nodes.all.values()].find(
      (node) =>
        node.placement?.key === placement.key &&
        node.identity.uidHex.toUpperCase() !== uidHex.toUpperCase() &&
        !this.isFree(node.identity.address),
    );
  }

  /** Who answers at the address now. */
  async probe(session: TargetHubSession, address: number): Promise<TargetIdentity | undefined> {
    const reply = await session.tryCommand(address, targetCommands.getInfo, 500);
    if (!reply) return undefined;
    // A reply of another length or from another address is an error and not silence: taken for
    // silence, it would let the address pass as free.
    if (reply.payload.length !== infoLength || reply.payload[addressInInfo] !== address) {
      throw new TargetHubException(`GET_INFO №${address} вернул несовпадающий адрес или формат`);
    }
    return TargetIdentity.fromInfoPayload(address, reply.payload);
  }

  /** Gives a board its new address and has it keep it over a loss of power. */
  async give(session: TargetHubSession, board: Board, order: AddressOrder): Promise<void> {
    try {
      await this.write(session, board, order);
    } catch (error) {
      // The caller gets the error at once, while the bus is read again in the background. The
      // reading has to come first, because settleMoved looks for the board among the nodes that it
      // finds.
      const settled = this.hub.inventory.refresh().then(() => this.settleMoved());
      unawaited(settled, 'find out where the target answers now', '[TargetHub] ');
      throw error;
    }
  }

  private async write(
    session: TargetHubSession,
    { uid, uidHex }: Board,
    { from, to, unheard, unkept }: AddressOrder,
  ): Promise<void> {
    // The UID is compared and not just the presence of an answer, since another board may be at
    // that address.
    const requireAnswer = async (text: string) => {
      if ((await this.probe(session, to))?.uidHex !== uidHex) throw new TargetHubException(text);
    };
    try {
      await session.targets.setAddressByUid(from, { uid, newAddress: to, expectedOldAddress: from });
    } catch (error) {
      // It is not repeated: where the board was nobody may answer any more.
      const answers = isAmbiguous(error) && (await this.probe(session, to).catch(() => undefined));
      // Only the same board at the new address turns a lost answer into a success. A clear refusal
      // by the target is thrown on without asking.
      if (!answers || answers.uidHex !== uidHex) throw error;
    }
    await requireAnswer(unheard);
    // Told its own address the board writes it down. That it answers there proves nothing: only its word counts.
    const keep = () => session.targets.setAddressByUid(to, { uid, newAddress: to, expectedOldAddress: to });
    // This order may be repeated, unlike the first: old and new address are the same, so a second
    // one changes nothing. It happens once, and a second failure goes to the caller.
    await keep().catch((error) => {
      if (!isAmbiguous(error)) throw error;
      return keep();
    });
    await requireAnswer(unkept);
  }

  /** The board stands still and can be moved to another address. */
  async requireMovable(
    session: TargetHubSession,
    address: number,
    { capabilities }: Pick<TargetIdentity, 'capabilities'>,
    refusal: string,
  ): Promise<void> {
    if ((capabilities & targetCapabilities.addressChange) === 0) throw new TargetHubException(noAddressChange);
    const status = await this.hub.reader.status(session, address);
    // A missing status refuses as well: undefined is not 'none', so a target that does not tell
    // how it is does not get moved.
    if (status?.operation !== 'none' || status.motorEnabled) throw new TargetHubException(refusal);
  }

  changeTargetAddress(previous: number, next: number): Promise<TargetNode> {
    const details = { previous_address: previous, new_address: next };
    return this.hub.door.audited({ kind: 'rs485Address', address: previous, details }, async () => {
      // Checked inside the audit, so an attempt with a forbidden address is recorded too.
      requireAddress(next, 'newAddress', 'Адрес 0 зарезервирован для подключения новых мишеней');
      // Choosing the present address moves nothing, but it finishes an earlier move that broke
      // off.
      if (previous === next) {
        await this.settleMoved();
        return this.requireNode(previous);
      }
      const work = (session: TargetHubSession) => this.move(session, previous, next);
      return this.hub.door.hold(previous, work, notReady);
    });
  }

  /** Has the board whose move was broken off write down the address at which it answers now. */
  settleMoved(): Promise<void> {
    return this.settling.run(async () => {
      const { connection, nodes, options } = this.hub;
      const { session } = connection;
      const uid = await options.placements.readMovedBoard();
      const node = nodes.answering(uid);
      // With no board noted, no answer from it or no session there is nothing to do yet. The note
      // is kept, so a later call can try again.
      if (uid === undefined || !node || !session) return;
      const { address } = node.identity;
      const order = { uid: node.identity.uid, newAddress: address, expectedOldAddress: address };
      await connection.exchange(session, () => session.targets.setAddressByUid(address, order));
      // Cleared only after the board has accepted the order; if the exchange throws, the note
      // remains.
      await options.placements.writeMovedBoard(undefined);
    });
  }

  private requireNode(address: number): TargetNode {
    const node = this.hub.nodes.get(address);
    if (!node) throw new TargetHubException(`Мишень №${address} не найдена`);
    return node;
  }

  private async move(session: TargetHubSession, previous: number, next: number): Promise<TargetNode> {
    const { nodes, inventory } = this.hub;
    const node = nodes.get(previous);
    if (!node?.online || node.identity.uid.length !== uidLength) {
      throw new TargetHubException(`Мишень с адресом ${previous} не в сети или не идентифицирована`);
    }
    const { identity } = node;
    const { uidHex } = identity;
    if (!this.isFree(next)) throw new TargetHubException(`RS-485 адрес ${next} уже занят другой мишенью`);
    // The list of nodes may be behind the bus. Two boards at one address would answer at the same
    // time, so the address itself is asked before anything is written.
    if (await this.probe(session, next)) {
      throw new TargetHubException(`GET_INFO: RS-485 адрес ${next} уже отвечает; запись отменена`);
    }
    const present = await this.probe(session, previous);
    if (!present) throw silenceOf(previous);
    // The board may have been exchanged since the last reading; the order must not go by what the
    // list says of it.
    if (present.uidHex !== uidHex) {
      throw new TargetHubException('По текущему адресу отвечает другая мишень. Повторите опрос.');
    }
    await this.requireMovable(session, previous, identity, 'Остановите мишень перед сменой RS-485 адреса');
    const { placing, placements } = this.hub.options;
    // The new address is handed on together with the unchanged place before the board is written
    // to, so a failure here leaves the board as it was.
    await placing({ uid: uidHex, address: next, placement: node.placement });
    // Has to stand before the first write: if the link or the console fails in between, this is
    // how the board is found again. When give throws, the clearing below is not reached.
    await placements.writeMovedBoard(uidHex);
    await this.give(session, identity, {
      from: previous,
      to: next,
      unheard: `SET_ADDRESS подтверждён, но мишень не отвечает по адресу ${next}`,
      unkept: `Адрес ${next} не подтверждён повторным GET_INFO`,
    });
    await placements.writeMovedBoard(undefined);
    await inventory.refresh();
    const moved = nodes.get(next);
    // Both ends are checked. In a move from 5 to 9 the board must show at 9 and must no longer be
    // the one listed at 5.
    if (moved?.identity.uidHex === uidHex && nodes.get(previous)?.identity.uidHex !== uidHex) return moved;
    // Tells apart a board that has fallen silent and one that answers, but not in the way the move
    // requires.
    if (!nodes.answering(uidHex)) throw silenceOf(next);
    throw new TargetHubException('Повторный опрос не подтвердил смену RS-485 адреса');
  }
}

function isAmbiguous(error: unknown): boolean {
  if (error instanceof TimeoutError) return true;
  return (
    error instanceof TargetCommandException && error.targetStatus === undefined && ambiguous.has(error.gatewayStatus)
  );
}
