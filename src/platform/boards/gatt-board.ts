/*
 * Offers one connected board as reads, writes and reports, built on the characteristics that were
 * found on it. Reads and writes pass through `patience`, whose figures set how long a change of
 * limits may take, and through `onBoard`, which gives their failures a kind. Reading limits,
 * statistics or the battery first subscribes to their changes, which then reach the listeners
 * through broadcasts. Shots and firmware have helpers of their own, present only if the board
 * serves them. However the link ends, `end` closes the broadcasts and fails the helpers' open
 * questions.
 */
import { hexUpper, textOfUtf8 } from '@/core/bytes';
import { UnsupportedError } from '@/core/errors';
import { Broadcast, type Unsubscribe } from '@/core/state';
import {
  type BoardConnection,
  type BoardIdentity,
  type BoardLimits,
  BoardLinkError,
  type BoardStatistics,
  type PairingAccess,
} from '@/platform/board-connection';
import {
  BoardLimitsChange,
  BoardLimitsRecord,
  BoardSettings,
  BoardStatisticsRecord,
  boardGatt,
} from '@/platform/board-wire';
import type { BleDevice, BleId, GattCharacteristic } from '@/platform/ports';
import { onBoard } from './board-errors';
import { BoardManagement } from './board-management';
import { answerMs, type BoardServices } from './board-services';
import { GattShotBuffer } from './gatt-shot-buffer';
import type { Patience } from './patience';

const { access, battery, control, identity, information, management, shots } = boardGatt;

/** The bytes of one link to a shot-counting board. */
export class GattBoard implements BoardConnection {
  readonly id: BleId;
  readonly limitsAccess: BoardConnection['limitsAccess'];
  readonly nameAccess: BoardConnection['nameAccess'];
  readonly pairing: PairingAccess | null;
  readonly shots: GattShotBuffer | null;
  private readonly device: BleDevice;
  private readonly services: BoardServices;
  private readonly management: BoardManagement | undefined;
  private readonly closed = new Broadcast<void>();
  private readonly limits = new Broadcast<BoardLimits>();
  private readonly statistics = new Broadcast<BoardStatistics>();
  private readonly battery = new Broadcast<number>();
  /** What does not change while the link stands is read once. */
  private readonly texts = new Map<string, string>();
  private readonly patience: Patience;
  /**
   * Characteristics that report already, so that repeated reads do not subscribe again.
   */
  private readonly followed = new Set<GattCharacteristic>();
  private readonly stopWatching: Unsubscribe;

  /**
   * What the board can do is settled here from the characteristics found, and nothing is sent to
   * it yet. A part it lacks becomes null, undefined or an access without rights.
   */
  constructor(device: BleDevice, services: BoardServices, patience: Patience) {
    this.id = device.id;
    this.device = device;
    this.services = services;
    this.patience = patience;
    this.limitsAccess = accessOf(services.find(control.service, control.limits));
    const name = services.find(access.service, access.name)?.can;
    this.nameAccess = { present: name !== undefined, read: name?.read ?? false, write: name?.write ?? false };
    this.pairing = services.find(control.service, control.pairingStatus) ? this.pairingAccess() : null;
    const request = services.find(shots.service, shots.request);
    // The subscription to the answers waits for the first question. The callback looks up
    // `this.shots` only when a report comes, because the field is still being set here.
    this.shots = request ? new GattShotBuffer(request, patience, () => this.followShots()) : null;
    const packets = services.find(management.service, management.packets);
    this.management = packets && new BoardManagement(device, packets);
    // A link that breaks by itself ends in the same way as one that is closed.
    this.stopWatching = device.onDisconnected(() => this.end());
  }

  private followShots(): Promise<void> {
    return this.follow(this.services.find(shots.service, shots.answer), (value) => this.shots?.hear(value));
  }

  /** Before it is read, so that no change is missed in between. */
  private async follow(
    characteristic: GattCharacteristic | undefined,
    hear: (value: Uint8Array) => void,
  ): Promise<void> {
    // A characteristic that is missing or cannot notify is passed over without an error: the read
    // that follows still works, only later changes are not reported.
    if (!characteristic?.can.notify || this.followed.has(characteristic)) return;
    const hearWhole = (value: Uint8Array) => {
      try {
        hear(value);
      } catch {
        // A damaged report tells nothing. The next one, or the next read, does.
      }
    };
    await this.patience.measure(characteristic.notify(hearWhole, () => undefined, answerMs));
    // Noted only after the subscription stands, so that one that failed is tried again with the
    // next read.
    this.followed.add(characteristic);
  }

  // --- The link itself

  get patienceMs(): number {
    return this.patience.ms;
  }

  get answeredAtMs(): number {
    return this.patience.answeredAtMs;
  }

  onClosed(listener: () => void): Unsubscribe {
    return this.closed.listen(listener);
  }

  async close(): Promise<void> {
    // A link that is lost meanwhile is closed, too.
    await this.device.disconnect(answerMs).catch(() => undefined);
    // Called here as well, so that the connection ends even when the disconnect failed. If the
    // device has reported the loss already, the check at the head of `end` makes this second call
    // do nothing.
    this.end();
  }

  private end(): void {
    if (this.closed.closed) return;
    this.stopWatching();
    // Reports stop and open questions fail before the listeners of `onClosed` are told, so these
    // find nothing still pending.
    for (const reports of [this.limits, this.statistics, this.battery]) reports.close();
    this.shots?.end();
    this.management?.end();
    this.closed.emit();
    this.closed.close();
  }

  private pairingAccess(): PairingAccess {
    const { device } = this;
    return {
      bondState: () => whereTold(device.bondState(), undefined),
      createBond: () => onBoard(device.createBond()),
      removeBond: () => onBoard(device.removeBond()),
      readStatus: () => this.read(control.service, control.pairingStatus),
      // The read is made for its effect on the link, and its value is thrown away. The caller's
      // time limit replaces the usual one of five seconds.
      triggerSecurity: async (timeoutMs) => {
        await this.read(control.service, control.settings, timeoutMs);
      },
    };
  }

  // --- What it reports

  onLimits(listener: (limits: BoardLimits) => void): Unsubscribe {
    return this.limits.listen(listener);
  }

  onStatistics(listener: (statistics: BoardStatistics) => void): Unsubscribe {
    return this.statistics.listen(listener);
  }

  onBattery(listener: (percent: number) => void): Unsubscribe {
    return this.battery.listen(listener);
  }

  async readIdentity(): Promise<BoardIdentity> {
    return {
      model: await this.readText(information.service, information.model),
      serialNumber: await this.readText(identity.service, identity.serialNumber),
      firmwareVersion: await this.readText(information.service, information.firmwareVersion),
      chipId: await this.readText(identity.service, identity.chipId, hexUpper),
    };
  }

  /**
   * The cache is keyed by the uuid alone, so texts of two services must not share one. An empty
   * text is given as undefined and not kept, so the next call asks the board again.
   */
  private async readText(service: string, uuid: string, read = textOfUtf8): Promise<string | undefined> {
    const known = this.texts.get(uuid);
    if (known !== undefined || !this.services.find(service, uuid)) return known;
    const text = await onBoard(this.read(service, uuid).then(read));
    if (text !== '') this.texts.set(uuid, text);
    return text || undefined;
  }

  /**
   * Null means that the board has no battery level or sent an empty value. The percentage is the
   * first byte, and an empty report reaches no listener.
   */
  async readBattery(): Promise<number | null> {
    const level = this.services.find(battery.service, battery.level);
    if (!level) return null;
    const hear = ([percent]: Uint8Array) => percent !== undefined && this.battery.emit(percent);
    await onBoard(this.follow(level, hear));
    const [percent] = await this.read(battery.service, battery.level);
    return percent ?? null;
  }

  readRssi(): Promise<number | null> {
    return whereTold(this.device.readRssi(answerMs), null);
  }

  async readStatistics(): Promise<BoardStatistics | null> {
    const counters = this.services.find(control.service, control.statistics);
    if (!counters) return null;
    await onBoard(this.follow(counters, (value) => this.statistics.emit(BoardStatisticsRecord.decode(value))));
    // Decoding happens inside `onBoard`, so that a FormatError from it also becomes 'malformed'.
    // `decode` is handed over without its object and therefore must not use `this`.
    return onBoard(this.read(control.service, control.statistics).then(BoardStatisticsRecord.decode));
  }

  // --- Limits and settings

  async readLimits(): Promise<BoardLimitsRecord> {
    // Listeners get shots and seconds only, while the read below returns the whole record.
    const hear = (value: Uint8Array) => this.limits.emit(limitsIn(BoardLimitsRecord.decode(value)));
    await onBoard(this.follow(this.services.find(control.service, control.limits), hear));
    return onBoard(this.read(control.service, control.limits).then(BoardLimitsRecord.decode));
  }

  /**
   * Until the answer comes nobody knows whether the gun is live. Without one by then the link ends, and the gun is blocked
   * over the next one.
   */
  writeLimits({ shots, timeSeconds }: BoardLimits, singleShotsOnly: boolean): Promise<void> {
    const isStop = shots === 0 && timeSeconds === 0;
    // Only zero shots together with zero seconds is a stop; zero shots with 30 seconds is not.
    // With a patience of 3000 ms a stop has 3000 ms to be answered, and any other change has 6000.
    const withinMs = isStop ? this.patienceMs : 2 * this.patienceMs;
    return this.changeLimits({ limits: { shots, timeSeconds }, singleShotsOnly }, withinMs);
  }

  writeInitialShots(initialShots: number): Promise<void> {
    return this.changeLimits({ initialShots });
  }

  /**
   * Without `timeoutMs` the undefined value falls through to the default of `write`, which is
   * `answerMs`.
   */
  private changeLimits(change: BoardLimitsChange, timeoutMs?: number): Promise<void> {
    return this.write(control.service, control.limits, BoardLimitsChange.encode(change), timeoutMs);
  }

  async readAutoOff(): Promise<boolean> {
    const settings = await onBoard(this.read(control.service, control.settings).then(BoardSettings.decode));
    return settings.autoOff;
  }

  writeAutoOff(autoOff: boolean): Promise<void> {
    const settings = BoardSettings.encode({ autoOff, singleShotsOnly: false });
    return this.write(control.service, control.settings, settings);
  }

  readName(): Promise<Uint8Array> {
    return this.read(access.service, access.name);
  }

  writeName(name: Uint8Array): Promise<void> {
    return this.write(access.service, access.name, name);
  }

  // --- Firmware

  uploadFirmware(image: Uint8Array, progress: (fraction: number) => void): Promise<void> {
    // `requireManagement` is async, so a board without firmware support gives a rejected promise
    // here and not an exception at the call.
    return onBoard(this.requireManagement().then((board) => board.upload(image, progress)));
  }

  /**
   * A board without firmware support has nothing on trial, so this answers false and
   * `keepFirmware` does nothing, whereas uploading and activating are rejected.
   */
  async isFirmwareOnTrial(): Promise<boolean> {
    return onBoard(this.management?.isOnTrial() ?? Promise.resolve(false));
  }

  async keepFirmware(): Promise<void> {
    await onBoard(this.management?.confirmRunning() ?? Promise.resolve());
  }

  activateFirmware(): Promise<void> {
    return onBoard(this.requireManagement().then((board) => board.activate()));
  }

  private async requireManagement(): Promise<BoardManagement> {
    if (!this.management) throw new BoardLinkError('rejected', 'The board takes no firmware.');
    return this.management;
  }

  /**
   * Being async matters: `require` throws before `onBoard` has a promise to guard, and this turns
   * that into a rejection, too.
   */
  private async read(service: string, uuid: string, timeoutMs = answerMs): Promise<Uint8Array> {
    return onBoard(this.patience.measure(this.require(service, uuid).read(timeoutMs)));
  }

  private async write(service: string, uuid: string, value: Uint8Array, timeoutMs = answerMs): Promise<void> {
    await onBoard(this.patience.measure(this.require(service, uuid).write(value, true, timeoutMs)));
  }

  private require(service: string, uuid: string): GattCharacteristic {
    const found = this.services.find(service, uuid);
    if (!found) throw new BoardLinkError('rejected', 'The board does not offer this.');
    return found;
  }
}

/** A browser keeps some things to itself. */
async function whereTold<T, N>(answer: Promise<T>, untold: N): Promise<T | N> {
  try {
    return await onBoard(answer);
  } catch (error) {
    // Only this error becomes the `untold` value, undefined for the bond and null for the signal
    // strength. A timeout or a lost link still fails the call.
    if (error instanceof UnsupportedError) return untold;
    throw error;
  }
}

/**
 * Being writable decides first: limits that can be read but not written count as 'none'.
 */
function accessOf(limits: GattCharacteristic | undefined): BoardConnection['limitsAccess'] {
  if (!limits?.can.write) return 'none';
  return limits.can.read ? 'readWrite' : 'writeOnly';
}

function limitsIn({ shots, timeSeconds }: BoardLimits): BoardLimits {
  return { shots, timeSeconds };
}
