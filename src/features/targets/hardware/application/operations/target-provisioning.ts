/*
 * Gives one board its address, serial number and place, and succeeds only when a new scan shows
 * all three. `provisionTarget` starts from a known UID; `provisionFactoryTarget` first has to find
 * the board and then takes the same path through `write`. The address comes first there, because
 * the serial number and the location are sent to the new address. The UID of a factory board is
 * stored before the writing and removed after it, so that a later attempt can pick up a board that
 * got only part of its numbers.
 */
import { sleep } from '@/core/async';
import { hexUpper } from '@/core/bytes';
import { targetCommands } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../data/client/hub-session';
import { TargetHubException, type TargetIdentity, type TargetNode, type TargetPlacement } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import type { TargetAddresses } from './target-addresses';
import {
  commissioningSerial,
  requireAddress,
  requireSerial,
  requireStructurePlace,
  requireUid,
} from './target-numbers';

const factoryAddress = 0;
/** Where a board answers that has stayed in its bootloader. */
const bootloaderAddress = 1;
/**
 * The time a board gets to start its application before it is asked for at the factory address.
 */
const applicationStartsMs = 4500;
const notReady = 'Target Hub должен завершить подключение и опрос перед назначением';

interface ProvisionedTarget {
  readonly address: number;
  readonly placement: TargetPlacement;
  readonly serialNumber: string;
  readonly uid: Uint8Array;
}

/**
 * The text form of the UID travels beside its bytes. Its letter case depends on where it came
 * from, so `write` compares it through `sameUid`.
 */
type Provisioned = ProvisionedTarget & { readonly uidHex: string };

/** Takes a new board into use: its address, its serial number and its place, each proved by the board itself. */
export class TargetProvisioning {
  private readonly hub: HubParts;
  private readonly addresses: TargetAddresses;

  constructor(hub: HubParts, addresses: TargetAddresses) {
    this.hub = hub;
    this.addresses = addresses;
  }

  provisionTarget(target: ProvisionedTarget): Promise<void> {
    // The UID is turned into text before its length is checked, so the audited entry carries it
    // even when the numbers are refused.
    return this.audited({ ...target, uidHex: hexUpper(target.uid) }, async (board) => {
      requireUid(board.uid);
      requireAddress(board.address, 'address', 'Адрес 0 зарезервирован для подключения следующей новой мишени');
      requireSerial(board.serialNumber);
      await this.hub.door.hold(board.address, (session) => this.write(session, board), notReady);
    });
  }

  /** For a board fresh from the factory. Gives it as it answers at its new address. */
  provisionFactoryTarget(newAddress: number, placement: TargetPlacement): Promise<TargetNode> {
    // The outer entry covers the search for a board. Once the UID is known, the inner `audited`
    // call reports the outcome, and this flag keeps the outer one from recording it too.
    let isHandedOver = false;
    const details = detailsOf(newAddress, placement);
    // An address outside 1..254, such as 0 or 255, is left out here but still appears in the
    // details as `new_address`.
    const address = newAddress >= 1 && newAddress <= 254 ? newAddress : undefined;
    const shouldRecordResult = () => !isHandedOver;
    return this.hub.door.audited({ kind: 'provision', address, details, placement, shouldRecordResult }, async () => {
      requireAddress(newAddress, 'address', 'Адрес 0 зарезервирован для подключения следующей новой мишени');
      requireStructurePlace(this.hub, placement);
      return this.hub.door.hold(
        newAddress,
        async (session) => {
          const identity = await this.findNewBoard(session, placement);
          const { uid, uidHex } = identity;
          // Stored before the board is touched: if the link breaks after the address was given,
          // nobody answers at 0 any more and only this UID leads `halfWay` to the board.
          await this.hub.options.placements.writeNewBoard(uidHex);
          const target = { address: newAddress, placement, uid, uidHex, serialNumber: commissioningSerial(identity) };
          isHandedOver = true;
          await this.audited(target, (board) => this.write(session, board));
          // Reached only after `write` has proved everything. A failure leaves the UID stored for
          // the next attempt.
          await this.hub.options.placements.writeNewBoard(undefined);
          const node = this.hub.nodes.get(newAddress);
          if (node?.identity.uidHex === uidHex) return node;
          throw new TargetHubException('Мишень записана, но не появилась по новому адресу после опроса');
        },
        notReady,
      );
    });
  }

  private audited(target: Provisioned, work: (target: Provisioned) => Promise<void>): Promise<void> {
    const { address, placement, uidHex, serialNumber } = target;
    return this.hub.door.audited(
      {
        kind: 'provision',
        address,
        details: detailsOf(address, placement),
        placement,
        targetUid: uidHex,
        targetSerialNumber: serialNumber,
      },
      () => work(target),
    );
  }

  // --- The board from the factory

  private async findNewBoard(session: TargetHubSession, placement: TargetPlacement): Promise<TargetIdentity> {
    await this.hub.inventory.refresh();
    // The places to look are tried in turn, each only if the one before gave nothing: the factory
    // address, then a board left halfway, then the bootloader.
    const identity = (await this.addresses.probe(session, factoryAddress)) ?? (await this.halfWay(placement));
    const found = identity ?? (await this.leaveBootloader(session));
    // This covers both cases: no board at all gives `undefined`, which differs from 12 just as a
    // wrong length does.
    if (found?.uid.length !== 12) {
      throw new TargetHubException(
        'Новая мишень с заводским адресом RS-485 №0 не отвечает. Подключите только одну новую плату и повторите опрос.',
      );
    }
    const { address } = found;
    const listed = this.hub.nodes.get(address);
    // A board found halfway answers at an address of its own, so the question who else is at 0
    // does not arise for it.
    if (address === factoryAddress) requireAlone(listed, found);
    const standStill = 'Остановите мишень перед назначением RS-485 адреса';
    await this.addresses.requireMovable(session, address, found, standStill);
    return listed?.identity.uidHex === found.uidHex ? listed.identity : found;
  }

  /** The board whose link broke after it got its address: it answers there, and waits for the rest. */
  private async halfWay(wanted: TargetPlacement): Promise<TargetIdentity | undefined> {
    const uid = await this.hub.options.placements.readNewBoard();
    const node = this.hub.nodes.answering(uid);
    // Since then somebody may have hung it by hand.
    const isUnfinished = !node?.placement || node.placement.key === wanted.key;
    // A board without a place, or already at the wanted one, is taken up again; one that hangs
    // elsewhere is left alone. If no board answers, the test holds but the identity is
    // `undefined`, and the search goes on.
    return isUnfinished ? node?.identity : undefined;
  }

  private async leaveBootloader(session: TargetHubSession): Promise<TargetIdentity | undefined> {
    if (!(await session.tryCommand(bootloaderAddress, targetCommands.getBootInfo, 1000))) return undefined;
    // The reply is not looked at. Whether the application started shows in the probes after the
    // wait.
    await session.tryCommand(bootloaderAddress, targetCommands.startApplication, 1200);
    await session.run(() => sleep(applicationStartsMs));
    const identity = await this.addresses.probe(session, factoryAddress);
    // A board at 0 is given back, and so is `undefined` if neither address answers. One that
    // answers at 1 is running but not at the factory address, so the list is refreshed and the
    // user is asked to start again.
    if (identity || !(await this.addresses.probe(session, bootloaderAddress))) return identity;
    await this.hub.inventory.refresh();
    throw new TargetHubException(
      'Мишень восстановлена на RS-485 №1. Повторите обновление: приложение теперь дождётся запуска и сохранит адрес.',
    );
  }

  // --- Its numbers

  private async write(session: TargetHubSession, target: Provisioned): Promise<void> {
    const { address, placement, serialNumber, uid, uidHex } = target;
    const { inventory, options, nodes } = this.hub;
    const { targets } = session;
    // The checks below judge by the node list, so it has to be fresh before they run.
    await inventory.refresh();
    await this.requirePlace(session, target);
    // Where it is missed by now it answers no more: it may have forgotten its address.
    const known = [...nodes.all.values()].find((node) => node.online && sameUid(node.identity.uidHex, uidHex));
    // `requirePlace` has already refused a stranger at this address, so an answer here means that
    // the board has its new address from an earlier attempt.
    const answersThere = await this.addresses.probe(session, address);
    // For new address 12: a board that answers at 12 starts from 12, one listed online at 7 starts
    // from 7, and one known nowhere is expected at 0.
    const from = answersThere ? address : (known?.identity.address ?? factoryAddress);
    await this.addresses.give(
      session,
      { uid, uidHex: (answersThere ?? known?.identity)?.uidHex ?? uidHex },
      {
        from,
        to: address,
        unheard: `SET_ADDRESS подтверждён, но GET_INFO №${address} вернул другой UID или не ответил`,
        unkept: `Финальный GET_INFO №${address} не подтвердил UID после записи Flash`,
      },
    );
    // From here on the board is spoken to at its new address, which works only after `give` has
    // moved it there.
    await targets.setSerialNumber(address, serialNumber);
    await options.placing({ uid: uidHex.toUpperCase(), address, placement });
    const written = await targets.setLocation(address, placement);
    if (written?.key !== placement.key) {
      throw new TargetHubException('Мишень не подтвердила запись шкафа, полки и позиции');
    }
    await options.placements.write(uidHex, written);
    // The scan renews the serial number and the place in the node list, and the location is asked
    // for once more. All must agree with what was wanted, or the provisioning fails even though
    // each write went through.
    await inventory.refresh();
    const node = nodes.get(address);
    const stored = await targets.getLocation(address);
    const isThere =
      node !== undefined &&
      sameUid(node.identity.uidHex, uidHex) &&
      node.identity.serialNumber === serialNumber &&
      node.placement?.key === placement.key &&
      stored?.key === placement.key;
    if (!isThere) throw new TargetHubException('Финальный RESCAN не подтвердил UID, serial или размещение мишени');
  }

  /** Nobody else hangs at the place or answers at the address. */
  private async requirePlace(session: TargetHubSession, { address, placement, uidHex }: Provisioned): Promise<void> {
    this.addresses.requireFreePlace(placement, uidHex, '; запись отменена');
    const node = this.hub.nodes.get(address);
    // The board itself may already own the address, so provisioning it again is allowed; only a
    // different UID at an address that is not free is refused.
    if (node && !this.addresses.isFree(address) && !sameUid(node.identity.uidHex, uidHex)) {
      throw new TargetHubException(`Адрес ${address} уже занят другой мишенью; запись отменена`);
    }
    // The node list can miss a board that is connected, so the address itself is asked as well.
    const answer = await this.addresses.probe(session, address);
    if (answer && !sameUid(answer.uidHex, uidHex)) {
      throw new TargetHubException(`GET_INFO: адрес ${address} отвечает с другим UID; запись отменена`);
    }
  }
}

/** Only one new board at a time can be told from the others. */
function requireAlone(listed: TargetNode | undefined, { uidHex }: TargetIdentity): void {
  // A board at 0 that already has a place is in use, and its address must be changed before a new
  // board can be told apart from it.
  if (listed?.placement) {
    const { cabinet, shelf, position } = listed.placement;
    throw new TargetHubException(
      `Заводской адрес 0 уже занят назначенной мишенью ${cabinet}-${shelf}-${position}. Сначала измените её RS-485 адрес.`,
    );
  }
  // A listed board without a UID proves no conflict. Only two different known UIDs at 0 show that
  // more than one board answers.
  if (listed && listed.identity.uid.length > 0 && listed.identity.uidHex !== uidHex) {
    throw new TargetHubException(
      'На адресе 0 обнаружены конфликтующие ответы. Оставьте подключённой только одну новую мишень.',
    );
  }
}

/**
 * `hexUpper` gives capitals while other sources may not: `ab12` and `AB12` are the same board.
 */
const sameUid = (a: string, b: string) => a.toUpperCase() === b.toUpperCase();

function detailsOf(newAddress: number, { cabinet, shelf, position }: TargetPlacement) {
  return { new_address: newAddress, cabinet, shelf, position };
}
