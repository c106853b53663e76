import { SerialQueue, tryAll } from '@/core/async';
import { StateError, StorageError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import type { KeloSourceShotEvent } from '@/features/devices/domain';
import type { GameFleet } from '../collaborators';
import type { GameBoards } from '../state/game-boards';
import type { GameRecords } from '../state/game-records';
import type { PlayedGame } from '../state/played-game';
import { batteryMv } from './recorder/counter-reading';
import { type ShotCaptures, throwCaptureFailures } from './shot-captures';

interface Sources {
  readonly played: PlayedGame;
  readonly fleet: GameFleet;
  readonly boards: GameBoards;
  readonly records: GameRecords;
  readonly captures: ShotCaptures;
  /** A lane whose shots cannot be stored must not fire any more. */
  readonly refused: () => void;
  /** Records what the boards show now. */
  readonly observe: () => void;
}

/** Stores each shot that is read from a board's memory before the board may forget it. */
export class ShotIntake {
  private readonly sources: Sources;
  /** Shots on their way to the disk, so that none is taken up twice. */
  private readonly keys = new Set<string>();
  /** Those that the next write takes along. */
  private readonly waiting: KeloSourceShotEvent[] = [];
  private readonly writes = new SerialQueue();
  private closed = false;

  constructor(sources: Sources) {
    this.sources = sources;
  }

  dispose(): void {
    this.closed = true;
  }

  /** Stores the shot as soon as those before it are stored. What arrives meanwhile is stored together. */
  take(event: KeloSourceShotEvent): void {
    if (this.closed || this.keys.has(event.captureKey)) return;
    this.keys.add(event.captureKey);
    this.waiting.push(event);
    if (this.waiting.length > 1) return;
    const writing = this.writes.run(async () => {
      await Promise.all(this.waiting.splice(0).map((shot) => this.storeOrStop(shot)));
    });
    unawaited(writing, 'store the shots of a game');
  }

  /** Takes up the shots that were read and not yet stored. */
  takePending(): void {
    const { played, records, captures, fleet } = this.sources;
    if (this.closed || !played.detail || !records.isRecording) return;
    for (const bleId of captures.boards) {
      for (const event of fleet.pendingSourceShotEvents(bleId)) this.take(event);
    }
  }

  /** Completes when everything that was taken up has been written, or refused. */
  async idle(): Promise<void> {
    this.takePending();
    await this.writes.idle();
  }

  /** Fails unless every shot that was read until now is stored. Others may follow while the guns are live. */
  async requireStored(): Promise<void> {
    const { records } = this.sources;
    const asked = this.pendingKeys;
    await this.idle();
    // Nobody reads the counters of a game that is over: what the disk refused then would never be made up for.
    if (records.recorder?.hasFailed) this.sources.observe();
    try {
      await records.recorder?.drain();
    } catch (error) {
      logFailure('store the shots of a game', error);
      if (error instanceof StorageError) throw error;
    }
    const left = this.pendingKeys;
    if (records.recorder?.hasFailed || [...asked].some((key) => left.has(key))) {
      throw new StateError('Не все события Palvex поставлены в локальную очередь');
    }
  }

  /** Reads now what the boards hold, instead of waiting for the fleet's next turn. */
  async readBoards(): Promise<void> {
    const { fleet, captures } = this.sources;
    const boards = [...captures.boards];
    const failures = await tryAll(
      boards.map((bleId) => () => fleet.drainSourceShotBuffer(bleId)),
      'parallel',
    );
    this.takePending();
    throwCaptureFailures(failures, boards.length, 'Не удалось прочитать RAM-буфер Palvex');
  }

  /** After the boards were blocked: reads and stores their last shots and ends the sessions. */
  async finish(): Promise<void> {
    const { fleet, captures } = this.sources;
    const boards = [...captures.boards];
    const failures = await tryAll(
      boards.map((bleId) => () => fleet.finishSourceShotCapture(bleId)),
      'parallel',
    );
    failures.push(...(await tryAll([() => this.requireStored()], 'series')));
    throwCaptureFailures(failures, boards.length, 'Не удалось завершить чтение RAM-буфера Palvex');
    captures.close();
  }

  private get pendingKeys(): ReadonlySet<string> {
    const { fleet, captures } = this.sources;
    const pending = [...captures.boards].flatMap((bleId) => fleet.pendingSourceShotEvents(bleId));
    return new Set(pending.map(({ captureKey }) => captureKey));
  }

  private async storeOrStop(event: KeloSourceShotEvent): Promise<void> {
    try {
      await this.store(event);
    } catch (error) {
      if (this.closed) return;
      logFailure(`persist Palvex shot ${event.captureKey}`, error);
      const isFull = error instanceof StorageError;
      this.sources.played.say(
        isFull ? error.message : 'Не удалось надёжно сохранить выстрел Palvex. Рубеж будет заблокирован.',
      );
      this.sources.refused();
    } finally {
      this.keys.delete(event.captureKey);
    }
  }

  /** The fleet offers a shot again until it is confirmed, so one that does not belong here now is simply left. */
  private async store(event: KeloSourceShotEvent): Promise<void> {
    const { played, records, captures, boards } = this.sources;
    const { detail } = played;
    if (!detail || !records.isRecording) return;
    const serverDeviceId = captures.ownerOf(event, detail);
    if (serverDeviceId === undefined) return;
    if (!event.serverClockAnchored) throw new StateError('Выстрел Palvex не привязан к серверным часам');
    const shot = { batteryMv: batteryMv(boards.board(event.transportDeviceId)), detail, event, serverDeviceId };
    await records.requireRecorder().recordSourceShot(shot);
    if (event.missedBefore) played.loseShots(event.missedBefore, 'reach');
    captures.confirmStored(event, serverDeviceId);
  }
}
