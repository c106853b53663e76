import { delayAt, sleep } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { addMs } from '@/core/time/instant';
import { type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import { RangeGameDetail, type RangeServerGameLane } from '@/features/range/domain';
import type { GameCollaborators, GameOutbox, UnreadGun } from '../collaborators';
import { batteryMv } from '../shots/recorder/counter-reading';
import { GameRecords } from '../state/game-records';

interface Surroundings {
  /** Names what is stored of the game on this lane. */
  readonly keyOf: (serverDeviceId: string) => string | undefined;
  readonly outbox: () => GameOutbox | undefined;
  /** Other boards than before are missed. */
  readonly changed: () => void;
}

interface EndedGame extends Partial<Pick<UnreadGun, 'found'>> {
  readonly detail: RangeGameDetail;
}

const awaitedForMs = 3_600_000;
/** Each attempt keeps the gun from others for a moment. */
const retryPausesMs = [10_000, 60_000, 300_000, 1_800_000];

/**
 * Guns that were away when their game ended, mostly because somebody had stopped them at another console. They may still
 * hold shots of it: these are recorded whenever such a gun is met again, also after a restart, and after its next game
 * here.
 */
export class UnreadGuns {
  private readonly collaborators: GameCollaborators;
  private readonly surroundings: Surroundings;
  /** By server device: the game that it was played in, with its lane alone. */
  private readonly games = new Map<string, EndedGame>();
  /** Being read, or to be left alone for a while since that has failed. */
  private readonly tried = new Set<string>();
  private readonly failures = new Map<string, number>();

  constructor(collaborators: GameCollaborators, surroundings: Surroundings) {
    this.collaborators = collaborators;
    this.surroundings = surroundings;
  }

  dispose(): void {
    this.games.clear();
  }

  /** Of an earlier run. Never fails. */
  async recall(serverDeviceId: string): Promise<void> {
    const key = this.surroundings.keyOf(serverDeviceId);
    if (key === undefined || this.games.has(serverDeviceId)) return;
    try {
      const detail = await this.collaborators.activeGameStore.loadSnapshot(key);
      if (detail && !this.games.has(serverDeviceId)) this.add(serverDeviceId, { detail });
    } catch (error) {
      logFailure('look for a gun with unread shots', error);
    }
  }

  /** Completes when it is on disk. */
  async keep({ game, lane, ownershipKey, found }: UnreadGun): Promise<void> {
    const { activeGameStore, shotCheckpointStore } = this.collaborators;
    const key = this.surroundings.keyOf(lane.deviceId);
    const checkpoints = await shotCheckpointStore.load(ownershipKey, game.id);
    const read = checkpoints.filter(({ deviceId, sourceCapture }) => deviceId === lane.deviceId && sourceCapture);
    if (key === undefined || read.length === 0) return;
    const detail = new RangeGameDetail({ game, lanes: [lane] });
    await shotCheckpointStore.replace(key, game.id, read);
    await activeGameStore.saveSnapshot(key, detail);
    this.add(lane.deviceId, { detail, found });
  }

  private add(serverDeviceId: string, game: EndedGame): void {
    this.games.set(serverDeviceId, game);
    this.surroundings.changed();
    this.follow();
  }

  /** By serial number: worth a link for a moment, whoever works here. */
  get missed(): ReadonlySet<string | null> {
    const missed = [...this.games].filter(([serverDeviceId]) => !this.tried.has(serverDeviceId));
    return new Set(missed.flatMap(([, { detail }]) => detail.lanes.map(({ serialNumber }) => serialKey(serialNumber))));
  }

  /** Of a game that is over, by lane: so many shots it may get yet. */
  mostShotsOf(gameId: string): Readonly<Record<string, number>> {
    const ofGame = [...this.games.values()].filter(({ detail }) => detail.game.id === gameId);
    return Object.fromEntries(ofGame.flatMap(({ detail }) => detail.lanes.map((lane) => [lane.id, mostUnread(lane)])));
  }

  /** Soon enough for somebody to remember what they hit. */
  get areAwaited(): boolean {
    const since = addMs(this.collaborators.serverClock.nowUtc(), -awaitedForMs);
    return [...this.games.values()].some(({ detail }) => (detail.game.endedAt ?? since) > since);
  }

  /** For each change of a board. */
  follow(): void {
    for (const [serverDeviceId, game] of this.games) {
      const board = this.tried.has(serverDeviceId) ? undefined : this.boardOf(game.detail);
      if (board) unawaited(this.read(serverDeviceId, game, board), 'read the last shots of an ended game');
    }
  }

  /** Once another console has begun a game on it, this tablet alone may still know of the shots. */
  private boardOf({ lanes: [lane] }: RangeGameDetail): KeloDeviceSnapshot | undefined {
    const isIt = ({ serialNumber }: KeloDeviceSnapshot) => serialKey(serialNumber) === serialKey(lane?.serialNumber);
    const canBeRead = ({ phase, sourceShotCapability }: KeloDeviceSnapshot) =>
      phase === 'ready' && sourceShotCapability === 'available';
    return this.collaborators.fleet.devices.find((board) => isIt(board) && (board.takenElsewhere || canBeRead(board)));
  }

  private async read(serverDeviceId: string, game: EndedGame, board: KeloDeviceSnapshot): Promise<void> {
    this.tried.add(serverDeviceId);
    try {
      const shots = await this.record(serverDeviceId, game.detail, board);
      game.found?.(shots);
      this.failures.delete(serverDeviceId);
      if (this.games.get(serverDeviceId) === game) await this.forget(serverDeviceId);
    } catch (error) {
      logFailure('read the last shots of an ended game', error);
      this.surroundings.changed();
      const failures = this.failures.get(serverDeviceId) ?? 0;
      this.failures.set(serverDeviceId, failures + 1);
      await sleep(delayAt(retryPausesMs, failures));
    }
    this.tried.delete(serverDeviceId);
    this.surroundings.changed();
    this.follow();
  }

  private async forget(serverDeviceId: string): Promise<void> {
    this.games.delete(serverDeviceId);
    const key = this.surroundings.keyOf(serverDeviceId);
    if (key !== undefined) await this.collaborators.activeGameStore.clear(key);
  }

  /** Gives how many. */
  private async record(serverDeviceId: string, detail: RangeGameDetail, board: KeloDeviceSnapshot): Promise<number> {
    const { fleet, serverClock } = this.collaborators;
    const ownershipKey = this.surroundings.keyOf(serverDeviceId);
    if (ownershipKey === undefined) return 0;
    const { game } = detail;
    const now = () => serverClock.nowUtc();
    const records = new GameRecords({ ...this.collaborators, ownershipKey }, this.surroundings.outbox(), now);
    const recorder = records.requireRecorder();
    try {
      const capture = await recorder.loadSourceCapture({ gameId: game.id, serverDeviceId });
      const shots = capture ? await fleet.readLeftShots(board.id, capture) : [];
      const ofGame = shots.filter(({ occurredAt }) => occurredAt <= (game.endedAt ?? Number.POSITIVE_INFINITY));
      const shot = { batteryMv: batteryMv(board), detail, serverDeviceId };
      await Promise.all(ofGame.map((event) => recorder.recordSourceShot({ ...shot, event })));
      await recorder.forgetGame(game.id);
      if (ofGame.length > 0) records.announceLocal();
      return ofGame.length;
    } finally {
      recorder.dispose();
    }
  }
}

function mostUnread({ effectiveShotLimit, shotLimit, shotsCount }: RangeServerGameLane): number {
  return Math.max(0, (effectiveShotLimit ?? shotLimit ?? Number.POSITIVE_INFINITY) - shotsCount);
}
