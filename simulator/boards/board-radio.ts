/*
 * Offers a VirtualBoard as Bluetooth services, in the byte formats of the board's wire. A read
 * encodes the board's present state, and a write is decoded and then applied to the board. Changes
 * of limits, statistics and battery are sent on as reports, and so are the answers to shot
 * requests and management packets. Which characteristics exist follows from the board's abilities,
 * and the table is kept until these change. The services are built first, then the radio that asks
 * them for the table, and serveOver joins the two.
 */
import { bytesOfHex, utf8 } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import type { BoardLimits } from '@/platform/board-connection';
import {
  BoardLimitsChange,
  BoardLimitsRecord,
  BoardSettings,
  BoardStatisticsRecord,
  boardGatt,
  ShotAnswer,
  ShotRequest,
} from '@/platform/board-wire';
import { GattError } from '@/platform/ports';
import { Peripheral, type ServedCharacteristic } from '../radio/peripheral';
import { BoardFlash } from './board-flash';
import type { BoardAbilities } from './board-variants';
import type { VirtualBoard } from './virtual-board';

const LONGEST_NAME_BYTES = 20;

const nothing = { read: false, write: false, writeWithoutResponse: false, notify: false };
const reads = { ...nothing, read: true };
const reports = { ...reads, notify: true };
const { access, battery, control, identity, information, management, shots } = boardGatt;

/** A board's radio: its services over the board itself. What it is sent and cannot read it refuses. */
export function boardRadio(board: VirtualBoard): Peripheral {
  const services = new BoardServices(board);
  const radio: Peripheral = new Peripheral({
    id: board.make.radioId,
    isRunning: () => board.running,
    name: () => board.shownName,
    advertises: [],
    // Random evenings with eight boards play in seconds.
    wayMs: 0,
    // Asked for through a function, so that a board fitted with another variant shows its new
    // table without a new radio.
    table: () => services.of(board.abilities),
  });
  // The radio needs the services for its table and they need the radio for reports, so one side
  // must be joined later. Until then reports from the flash are dropped.
  services.serveOver(radio);
  return radio;
}

class BoardServices {
  private readonly board: VirtualBoard;
  private radio?: Peripheral;
  private readonly flash: BoardFlash;
  private readonly answer: ServedCharacteristic = {
    service: shots.service,
    uuid: shots.answer,
    can: { ...nothing, notify: true },
  };
  private readonly statistics: ServedCharacteristic;
  private readonly battery: ServedCharacteristic;
  private readonly packets: ServedCharacteristic;
  /**
   * Goes with one abilities object, compared by identity and not by content: equal abilities in a
   * new object build a new table.
   */
  private served?: { readonly by: BoardAbilities; readonly table: readonly ServedCharacteristic[] };

  constructor(board: VirtualBoard) {
    this.board = board;
    this.statistics = readable(
      control.service,
      control.statistics,
      () => BoardStatisticsRecord.encode(board.statistics),
      reports,
    );
    this.battery = readable(battery.service, battery.level, () => Uint8Array.of(board.batteryPercent), reports);
    this.packets = {
      service: management.service,
      uuid: management.packets,
      can: { ...nothing, writeWithoutResponse: true, notify: true },
      secured: 'write',
      // The flash is looked up when a packet arrives, so it may be created after this
      // characteristic.
      write: (value) => this.flash.receive(value),
    };
    this.flash = new BoardFlash(board, (value) => this.radio?.report(this.packets, value));
  }

  serveOver(radio: Peripheral): void {
    const { board } = this;
    this.radio = radio;
    board.limitsChanged.listen((limits) => {
      // Looked up at each change, because the abilities may differ from those at the start. Limits
      // that are missing or can only be written report nothing.
      const served = this.limits(board.abilities);
      if (served?.can.notify) radio.report(served, this.limitsRecord(limits));
    });
    board.statisticsChanged.listen((statistics) =>
      radio.report(this.statistics, BoardStatisticsRecord.encode(statistics)),
    );
    board.batteryChanged.listen((percent) => radio.report(this.battery, Uint8Array.of(percent)));
  }

  /** What a board of this age serves. */
  of(by: BoardAbilities): readonly ServedCharacteristic[] {
    if (this.served?.by !== by) this.served = { by, table: this.tableOf(by) };
    return this.served.table;
  }

  /**
   * The last two entries depend on the abilities: limits are left out with "none", and the two
   * shot characteristics without a shot ring.
   */
  private tableOf(abilities: BoardAbilities): readonly ServedCharacteristic[] {
    const { board } = this;
    const limits = this.limits(abilities);
    // A missing chip id is served as an empty value, so the characteristic itself stays in the
    // table.
    const chipId = () => (board.faults.chipIdMissing ? new Uint8Array() : bytesOfHex(board.make.chipId));
    return [
      readable(information.service, information.model, () => utf8(board.make.model)),
      readable(information.service, information.firmwareVersion, () => utf8(abilities.firmwareVersion)),
      readable(identity.service, identity.serialNumber, () => utf8(board.make.serialNumber)),
      readable(identity.service, identity.chipId, chipId),
      readable(control.service, control.pairingStatus, () => this.radio?.pairingStatus ?? new Uint8Array()),
      this.battery,
      this.statistics,
      this.packets,
      this.name(),
      this.settings(),
      ...(limits ? [limits] : []),
      ...(abilities.shotRing ? [this.shotRequest(), this.answer] : []),
    ];
  }

  private name(): ServedCharacteristic {
    const { board } = this;
    const write = (name: Uint8Array) => {
      if (name.length > LONGEST_NAME_BYTES) throw new GattError('The name is too long.');
      board.name = new TextDecoder().decode(name);
    };
    const can = { ...reads, write: true };
    return { ...readable(access.service, access.name, () => utf8(board.name), can), write };
  }

  private settings(): ServedCharacteristic {
    const { board } = this;
    const read = () => BoardSettings.encode({ autoOff: board.autoOff, singleShotsOnly: board.semiAutomaticOnly });
    // Only autoOff is taken from the message. The single-shot setting is part of what is read
    // here, but it is changed along with the limits.
    const write = whole(BoardSettings.decode, ({ autoOff }) => {
      board.autoOff = autoOff;
    });
    const can = { ...reads, write: true };
    return { ...readable(control.service, control.settings, read, can), secured: 'use', write };
  }

  /**
   * With "readWrite" they can be read, written and reported; with "writeOnly" the read function is
   * still there, but the flags do not offer it.
   */
  private limits({ limitsAccess }: BoardAbilities): ServedCharacteristic | undefined {
    if (limitsAccess === 'none') return undefined;
    const can = limitsAccess === 'readWrite' ? { ...reports, write: true } : { ...nothing, write: true };
    const read = () => this.limitsRecord(this.board.limits);
    const write = whole(BoardLimitsChange.decode, (change) => changeLimits(this.board, change));
    return { ...readable(control.service, control.limits, read, can), secured: 'write', write };
  }

  /**
   * Initial shots are null for a board that does not have them. They come from the board and not
   * from the argument, so a report carries their present value.
   */
  private limitsRecord(limits: BoardLimits): Uint8Array {
    const { abilities, initialShots } = this.board;
    return BoardLimitsRecord.encode({ ...limits, initialShots: abilities.initialShots ? initialShots : null });
  }

  private shotRequest(): ServedCharacteristic {
    // One request can lead to several reports, one for each shot. A refusal travels as a report
    // too, since a write without response has no other way back.
    const write = whole(ShotRequest.decode, (request) => {
      for (const answer of answersOf(this.board, request)) this.radio?.report(this.answer, ShotAnswer.encode(answer));
    });
    const can = { ...nothing, writeWithoutResponse: true };
    return { service: shots.service, uuid: shots.request, can, secured: 'write', write };
  }
}

function readable(
  service: string,
  uuid: string,
  read: () => Uint8Array,
  can: ServedCharacteristic['can'] = reads,
): ServedCharacteristic {
  return { service, uuid, can, read };
}

/** Only a message that is whole has an effect. */
function whole<T>(decode: (value: Uint8Array) => T, act: (message: T) => void): (value: Uint8Array) => void {
  return (value) => {
    let message: T;
    try {
      message = decode(value);
    } catch (error) {
      // Only a format error becomes a refusal for the sender; another error from decoding passes
      // unchanged.
      if (error instanceof FormatError) throw new GattError(error.message);
      throw error;
    }
    // Stands outside the try, so what the action throws reaches the caller as it is.
    act(message);
  };
}

/**
 * Initial shots are checked first, so a board without them refuses the whole change and its limits
 * stay as they were. Limits that come without singleShotsOnly count as false and so turn that mode
 * off.
 */
function changeLimits(board: VirtualBoard, { limits, singleShotsOnly = false, initialShots }: BoardLimitsChange): void {
  if (initialShots !== undefined) {
    if (!board.abilities.initialShots) throw new GattError('It cannot set initial shots.');
    board.initialShots = initialShots;
  }
  if (limits) board.writeLimits(limits, singleShotsOnly);
}

/**
 * Each answer repeats the request's number, by which the sender can match them. A session that is
 * not kept is refused, while a kept one with no shots from that number on is done.
 */
function answersOf(board: VirtualBoard, request: ShotRequest): readonly ShotAnswer[] {
  const { number } = request;
  const { bootId, ticks, tickHz } = board.clock;
  if (request.do === 'status') {
    return [{ is: 'status', number, state: { ...board.ring.state, bootId, ticks, tickHz } }];
  }
  if (request.do === 'openSession') {
    board.openSession();
    return [{ is: 'done', number }];
  }
  const { sessionId, fromSequence, count } = request;
  // With five shots kept from fromSequence on and a count of 3, three answers go out.
  const kept = board.ring.read(sessionId, fromSequence)?.slice(0, count);
  if (!kept) return [{ is: 'refused', number }];
  if (kept.length === 0) return [{ is: 'done', number }];
  return kept.map((shot, index) => {
    // Marks the end of this answer, not of the session: the ring may hold more shots after it.
    const last = index === kept.length - 1;
    return { is: 'shot', number, last, shot: { ...shot, bootId, sessionId, tickHz } };
  });
}
