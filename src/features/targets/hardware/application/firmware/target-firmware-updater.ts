/*
 * Writes a firmware image into the unused slot of a target over the hub, starts it on trial and
 * confirms it once the right version answers from the right slot. TargetFirmwareUpdater keeps to
 * one session and, where the hub offers it, holds a lock on the target around the work; Update
 * then carries out a single run. The order is fixed: idle check, bootloader, transfer, activation,
 * restart, confirmation. Commands that restart the target may lose their answer, so their effect
 * is checked by looking at the target afterwards. A failed run ends with an attempt to return to
 * the old application.
 */
import { pollUntil, sleep, tryAll } from '@/core/async';
import { utf8 } from '@/core/bytes';
import { TimeoutError } from '@/core/errors';
import {
  FirmwareBeginReply,
  FirmwareBeginRequest,
  FirmwareData,
  FirmwareEndReply,
  type FirmwareSlot,
  factoryAddress,
  hubCapabilities,
  RunningApplication,
  TargetBootInfo,
  TargetBootVersions,
  TargetFleetException,
  TargetInfo,
  targetCommands,
} from '@/platform/hub-wire';
import type { BleTargetHubClient } from '../../data/client/ble-target-hub-client';
import type { CommandOptions, TargetHubSession } from '../../data/client/hub-session';
import {
  TargetCommandException,
  type TargetFirmwareImage,
  type TargetFirmwarePackage,
  TargetHubException,
  TargetHubSessionEndedException,
  TargetStatus,
} from '../../domain';
import { paddedToDoubleword, validateImage } from '../../domain/firmware/target-firmware-package';
import { silenceOf } from '../hub/pinned-target';

/** `fraction` goes from 0 to 1; the text names the step. */
type OnFirmwareProgress = (fraction: number, stage: string) => void;

const connectionChanged = 'Подключение Target Hub изменилось во время обновления. Повторите опрос';
const firstAddress = 1;
const bootloaderWait = { everyMs: 100, withinMs: 5000 };
/**
 * The wait after activation before the first question to the application.
 */
const applicationStartMs = 3500;
const applicationWait = { everyMs: 200, withinMs: 30_000 };
/**
 * Time for the target to take over its new address before it is asked there.
 */
const addressSettlesMs = 350;
const probeMs = 500;

/**
 * Brings new firmware onto a target. It is written beside the old one and started on trial: until it is confirmed, the
 * target goes back to the old one by itself.
 */
export class TargetFirmwareUpdater {
  private readonly client: Pick<BleTargetHubClient, 'session'>;
  private readonly bootWord: Uint8Array;
  /** By address: the session in which we have locked a target, until the hub has confirmed its release. */
  private readonly locked = new Map<number, TargetHubSession>();

  /** `bootWord`: the four characters without which no target opens its bootloader. */
  constructor(client: Pick<BleTargetHubClient, 'session'>, bootWord: string) {
    this.client = client;
    this.bootWord = utf8(bootWord);
  }

  /** `beforeTrial`: from then on the target may start the new firmware. */
  async update(
    address: number,
    firmware: TargetFirmwarePackage,
    onProgress: OnFirmwareProgress,
    beforeTrial = async () => {},
  ): Promise<void> {
    // Read once: the whole update stays with this session, and a reconnect on the way ends it
    // instead of continuing over a new link.
    const { session } = this.client;
    if (!session?.open) throw new TargetHubSessionEndedException(connectionChanged);
    try {
      const update = new Update({ session, address, firmware, onProgress, beforeTrial, bootWord: this.bootWord });
      // A hub without the fleet capability is updated through without a lock.
      if (session.offers(hubCapabilities.fleet)) await this.underLock(session, address, () => update.run());
      else await update.run();
    } catch (error) {
      throw error instanceof TargetHubSessionEndedException
        ? new TargetHubSessionEndedException(connectionChanged)
        : error;
    }
  }

  /** Whoever else holds the lock may be writing to this target: after a refusal nothing is sent. */
  private async underLock(session: TargetHubSession, address: number, work: () => Promise<void>): Promise<void> {
    const release = async () => {
      await session.fleet.setTargetOtaLock(address, false);
      // Reached only when the hub has confirmed the release. If the request fails, the entry
      // stays, and the next update in the same session releases first.
      this.locked.delete(address);
    };
    // An entry from an earlier session is not released here but overwritten below.
    if (this.locked.get(address) === session) await release();
    // Noted before the request, because the hub may take the lock while its answer gets lost.
    this.locked.set(address, session);
    try {
      await session.fleet.setTargetOtaLock(address, true);
    } catch (error) {
      // A fleet exception is taken as the hub's refusal, so the lock is not ours. After any other
      // error it may be, and the entry stays for the next attempt.
      if (error instanceof TargetFleetException) this.locked.delete(address);
      throw error;
    }
    try {
      await work();
    } finally {
      // A release that fails must not replace the result of the work: an update that succeeded
      // still counts as one.
      await tryAll([release], 'series');
    }
  }
}

interface UpdateOrder {
  readonly session: TargetHubSession;
  readonly address: number;
  readonly firmware: TargetFirmwarePackage;
  readonly onProgress: OnFirmwareProgress;
  readonly beforeTrial: () => Promise<void>;
  readonly bootWord: Uint8Array;
}

class Update {
  private readonly order: UpdateOrder;

  constructor(order: UpdateOrder) {
    this.order = order;
  }

  async run(): Promise<void> {
    try {
      await this.install();
    } catch (error) {
      // Runs after any failure of the install, and the original error is what the caller gets.
      await this.leaveBootloader();
      throw error;
    }
  }

  private async install(): Promise<void> {
    this.report(0, 'Проверяю безопасное состояние…');
    await this.requireIdle('OTA запрещена: мишень движется или имеет активную ошибку');
    // Has to be read before the restart; afterwards the target may no longer answer at its own
    // address.
    const uid = await this.uidOfFirstTarget();

    this.report(0.01, 'Перевожу мишень в загрузчик…');
    await this.restartBy(targetCommands.enterBootloader, { payload: this.order.bootWord });
    const { bootloader, slotCapacity } = await this.waitForBootloader();
    const { major, minor, patch } = bootloader;
    this.report(0.02, `Загрузчик ${major}.${minor}.${patch}; читаю слоты…`);
    const active = TargetBootVersions.decode(await this.ask(targetCommands.getBootVersions));
    // With slot 0 active the image goes to slot 1, otherwise to slot 0, so the running firmware is
    // not overwritten.
    const slot = active === 0 ? 1 : 0;
    const image = this.imageFor(slot, slotCapacity);

    this.report(0.03, 'Стираю неактивный slot…');
    await this.transfer(image, await this.begin(image));
    this.report(0.96, 'Проверяю CRC и активирую trial slot…');
    // Awaited ahead of the activation: if it throws, the new firmware is not started.
    await this.order.beforeTrial();
    const end = await this.restartBy(targetCommands.endFirmware, { ttlMs: 30_000 });
    // Without an answer there is nothing to compare; waitForApplication checks the slot in either
    // case.
    if (end && FirmwareEndReply.decode(end) !== slot) {
      throw new TargetHubException('FW_END подтвердил неожиданный slot');
    }

    this.report(0.98, 'Ожидаю запуск новой прошивки…');
    await this.waitForApplication(slot, uid);
    // Ends the trial, and so comes after the new version has been seen running.
    await this.askTwice(targetCommands.confirmFirmware);
    await this.requireIdle('Новая прошивка запущена, но итоговый STATUS небезопасен');
    this.report(1, `Обновление ${this.order.firmware.version} подтверждено`);
  }

  /** The bootloader forgets what it was sent and starts the old application. */
  private async leaveBootloader(): Promise<void> {
    // In series, because the transfer has to be dropped before the application is started.
    await tryAll(
      [
        () => this.ask(targetCommands.abortFirmware, { ttlMs: 10_000, resultTimeoutMs: 15_000 }),
        () => this.ask(targetCommands.startApplication, { ttlMs: 1200, resultTimeoutMs: 5000 }),
      ],
      'series',
    );
  }

  private async requireIdle(refusal: string): Promise<void> {
    const status = TargetStatus.fromStatusPayload(await this.askTwice(targetCommands.getStatus));
    // All three must hold: no operation, motor off and no fault.
    const isIdle = status.operation === 'none' && !status.motorEnabled && status.fault === 'none';
    if (!isIdle) throw new TargetHubException(refusal);
  }

  /** A target may come back without its address. Only the first one is given it again, and only to the same board. */
  private async uidOfFirstTarget(): Promise<Uint8Array | undefined> {
    if (this.order.address !== firstAddress) return undefined;
    return TargetInfo.decode(await this.ask(targetCommands.getInfo)).uid;
  }

  private async waitForBootloader(): Promise<TargetBootInfo> {
    const { address } = this.order;
    const reply = await poll(
      () => this.probe(address, targetCommands.getBootInfo, 0),
      bootloaderWait,
      'Загрузчик не ответил за 5 секунд',
    );
    return TargetBootInfo.decode(reply, address);
  }

  private imageFor(slot: FirmwareSlot, capacity: number): TargetFirmwareImage {
    const image = this.order.firmware.imageForSlot(slot);
    // Checked before anything is erased, as is the image itself on the next line.
    if (image.bytes.length > capacity) throw new TargetHubException('Образ не помещается в target slot');
    validateImage(image.bytes, slot);
    return image;
  }

  /** Gives how much the bootloader takes at once. */
  private async begin({ bytes, crc32, slot, loadAddress }: TargetFirmwareImage): Promise<number> {
    const version = this.order.firmware.version.packed;
    // Size and checksum describe the image without the padding that transfer adds.
    const payload = FirmwareBeginRequest.encode({ size: bytes.length, crc32, version });
    const options = { payload, ttlMs: 20_500, resultTimeoutMs: 30_000 };
    const reply = FirmwareBeginReply.decode(await this.ask(targetCommands.beginFirmware, options));
    // The bootloader names the slot it will write. An image made for another slot or load address
    // must not be sent, so a mismatch stops before the first data.
    if (reply.slot !== slot || reply.loadAddress !== loadAddress) {
      throw new TargetHubException('FW_BEGIN выбрал неожиданный slot');
    }
    return reply.chunkSize;
  }

  private async transfer({ bytes }: TargetFirmwareImage, chunkSize: number): Promise<void> {
    const image = paddedToDoubleword(bytes);
    for (let offset = 0; offset < image.length; ) {
      // The last piece may be shorter, as subarray stops at the end: 120 bytes in chunks of 56 go
      // out as 56, 56 and 8.
      const data = image.subarray(offset, offset + chunkSize);
      const payload = FirmwareData.encode({ offset, data });
      const options = { payload, ttlMs: 5000, resultTimeoutMs: 10_000 };
      const next = FirmwareData.decodeReply(await this.ask(targetCommands.writeFirmware, options));
      offset += data.length;
      // The target's next offset must equal our own count, so a skipped or doubled chunk is
      // noticed at once.
      if (next !== offset) throw new TargetHubException(`FW_DATA next_offset=${next}, ожидалось ${offset}`);
      const share = offset / image.length;
      // Maps the transfer to the range from 0.03 to 0.95, just below the 0.96 of the next stage;
      // half the image gives 0.49 and 50%.
      this.report(0.03 + share * 0.92, `Передача firmware · ${Math.round(share * 100)}%`);
    }
  }

  private async waitForApplication(slot: FirmwareSlot, uid: Uint8Array | undefined): Promise<void> {
    const { session, address } = this.order;
    await session.run(() => sleep(applicationStartMs));
    // Without a UID, which is the case for all addresses but the first, the factory address is not
    // searched.
    let mayHaveLostAddress = uid !== undefined;
    const isBack = async () => {
      if (await this.runsNewFirmware(address, slot)) return true;
      if (!uid || !mayHaveLostAddress || !(await this.isAtFactoryAddress(uid, slot))) return undefined;
      // Cleared before the command goes out, so the address is assigned at most once in a run.
      mayHaveLostAddress = false;
      await session.targets.setAddressByUid(factoryAddress, { uid, newAddress: address, expectedOldAddress: 0 });
      await session.run(() => sleep(addressSettlesMs));
      // Not done yet: the next round must find the target at its own address.
      return undefined;
    };
    await poll(isBack, applicationWait, 'Новая прошивка не запустилась или выполнен rollback').catch(async (error) => {
      // A target that answers is running something, so the refusal about the start stands; if it
      // does not answer, the error says that it is silent.
      throw (await this.probe(address, targetCommands.getInfo, probeMs)) ? error : silenceOf(address);
    });
  }

  /** Any other new target answers there, too, perhaps with the same firmware. */
  private async isAtFactoryAddress(uid: Uint8Array, slot: FirmwareSlot): Promise<boolean> {
    // The same version and slot are required first, but they do not identify the board; the UID
    // below does.
    if (!(await this.runsNewFirmware(factoryAddress, slot))) return false;
    const info = await this.probe(factoryAddress, targetCommands.getInfo, probeMs);
    // A missing reply or one of another length counts as not found and is not decoded.
    if (info?.length !== 22) return false;
    const found = TargetInfo.decode(info);
    return found.address === factoryAddress && found.uid.every((byte, index) => byte === uid[index]);
  }

  private async runsNewFirmware(address: number, slot: FirmwareSlot): Promise<boolean> {
    const reply = await this.probe(address, targetCommands.getApplicationVersion, probeMs);
    const running = reply && RunningApplication.decode(reply);
    // Without a reply running is undefined, which differs from either slot. The slot matters when
    // the old version equals the new one: the version alone would then accept a rollback.
    if (running?.slot !== slot) return false;
    const { major, minor, patch } = this.order.firmware.version;
    const { version } = running;
    return version.major === major && version.minor === minor && version.patch === patch;
  }

  private async ask(command: number, options?: CommandOptions): Promise<Uint8Array> {
    return (await this.order.session.command(this.order.address, command, options)).payload;
  }

  /** For what does no harm a second time: the answer alone may be lost. */
  private async askTwice(command: number): Promise<Uint8Array> {
    try {
      return await this.ask(command);
    } catch (error) {
      // Only a lost answer is worth a second try; a refusal by the target is passed on. If the
      // second try fails, its error goes to the caller.
      if (!isLost(error)) throw error;
      return this.ask(command);
    }
  }

  private async probe(address: number, command: number, ttlMs: number): Promise<Uint8Array | undefined> {
    return (await this.order.session.tryCommand(address, command, ttlMs))?.payload;
  }

  /** The target may restart before its answer is out: then there is none. */
  private async restartBy(command: number, options: CommandOptions): Promise<Uint8Array | undefined> {
    try {
      // Set after the spread, so that options cannot turn it on. A repeat could reach a target
      // that has already restarted.
      return await this.ask(command, { ...options, resend: false });
    } catch (error) {
      if (isLost(error)) return undefined;
      throw error;
    }
  }

  private report(fraction: number, stage: string): void {
    const { session, onProgress } = this.order;
    // Every report is also a check of the link, so no new stage begins over a closed session.
    if (!session.open) throw new TargetHubSessionEndedException(connectionChanged);
    onProgress(fraction, stage);
  }
}

/** The answer: the target may have done as it was told. */
function isLost(error: unknown): boolean {
  if (error instanceof TimeoutError) return true;
  // A target status means that the target did answer, so nothing was lost. A gateway timeout
  // without one leaves open whether the command was carried out.
  if (!(error instanceof TargetCommandException) || error.targetStatus !== undefined) return false;
  return ['timeout', 'cancelled', 'ioError'].includes(error.gatewayStatus);
}

async function poll<T>(
  ask: () => Promise<T | undefined>,
  pace: Parameters<typeof pollUntil>[1],
  refusal: string,
): Promise<T> {
  try {
    return await pollUntil(ask, pace);
  } catch (error) {
    // Only running out of time gets the caller's words; an error thrown by the question itself
    // keeps its own.
    throw error instanceof TimeoutError ? new TargetHubException(refusal) : error;
  }
}
