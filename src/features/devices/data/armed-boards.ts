import { SerialQueue } from '@/core/async';
import { parseJson, StorageFullError } from '@/core/errors';
import { isObject } from '@/core/json';
import { logFailure } from '@/core/log';
import { serialKey } from '@/features/devices/domain';
import type { OpenPreferences } from '@/platform/ports';
import type { BoardKeys } from './board-preferences';

const armedBoardsKey = 'kelo.armed_boards.v1';

const retryMs = 1000;
/** Whoever has met nobody else for so long works at the only counter of the hall. */
const aloneAfterMs = 7 * 86_400_000;

const states = ['playing', 'abandoned', 'blocked', 'elsewhere'] as const;

export interface ArmedBoard {
  /**
   * `playing`: the game it was armed for looks after it. `abandoned`: nobody does, it has to be blocked on sight.
   * `blocked`: it has read back 0/0 since. `elsewhere`: another console has played with it since.
   */
  readonly state: (typeof states)[number];
  /**
   * The shot session in which this console has armed it, or wants it blocked; null: in none. Whoever finds it in another
   * one finds another console's game. Release 1.0 has not stored it.
   */
  readonly session?: string | null;
  /** Another session is being opened on the blocked board: nobody knows its number yet. */
  readonly isOpening?: boolean;
  /** Since when no other console has played with it, for all that is known here, by the tablet's clock. */
  readonly aloneSinceMs: number;
  /** As the radio called it last. */
  readonly heardAs: string;
}

type Boards = ReadonlyMap<string, ArmedBoard>;

/**
 * The boards that this console answers for, by serial number: the radio may call a board by another id after each start.
 * It outlives sessions, runs of the console and people: a gun must not stay armed because whoever started its game is
 * gone.
 */
export class ArmedBoards {
  private readonly openPreferences: OpenPreferences;
  private readonly storage = new SerialQueue();
  private retry: ReturnType<typeof setTimeout> | undefined;
  private boards: Boards = new Map();
  private stored: Boards | undefined;

  constructor(openPreferences: OpenPreferences) {
    this.openPreferences = openPreferences;
  }

  async load(): Promise<void> {
    if (this.stored) return;
    await this.storage.run(async () => {
      if (this.stored) return;
      const preferences = await this.openPreferences();
      this.stored = decode(await preferences.get(armedBoardsKey));
      // What was said of a board meanwhile is newer.
      this.boards = this.boards.size === 0 ? this.stored : new Map([...this.stored, ...this.boards]);
    });
  }

  /** As long as no other console has played with it since. Before its serial number is read it is known by the radio's id. */
  of(board: BoardKeys): ArmedBoard | undefined {
    const known = this.entryOf(board);
    return known?.state === 'elsewhere' ? undefined : known;
  }

  /** Another console has played with it last, for all that is known. */
  isElsewhere(board: BoardKeys): boolean {
    return this.entryOf(board)?.state === 'elsewhere';
  }

  /** Nobody else plays in this hall. A console that is new there cannot know that. */
  get areOursAlone(): boolean {
    return Date.now() - this.aloneSinceMs >= aloneAfterMs;
  }

  private get aloneSinceMs(): number {
    const times = [...this.boards.values()].map(({ aloneSinceMs }) => aloneSinceMs);
    return times.length > 0 ? Math.max(...times) : Date.now();
  }

  private entryOf(board: BoardKeys): ArmedBoard | undefined {
    const key = this.keyOf(board);
    return key === undefined ? undefined : this.boards.get(key);
  }

  isArmed(board: BoardKeys): boolean {
    const state = this.of(board)?.state;
    return state === 'playing' || state === 'abandoned';
  }

  isAbandoned(board: BoardKeys): boolean {
    return this.of(board)?.state === 'abandoned';
  }

  get hasArmed(): boolean {
    return [...this.boards.values()].some(({ state }) => state === 'playing' || state === 'abandoned');
  }

  get hasAbandoned(): boolean {
    return [...this.boards.values()].some(({ state }) => state === 'abandoned');
  }

  /** Completes when it is on disk; no gun is armed before. */
  async arm(board: BoardKeys, session: string | null): Promise<void> {
    await this.load();
    const known = this.of(board);
    if (known?.state !== 'playing' || known.session !== session) this.change(board, { state: 'playing', session });
    if (!this.isStored(board)) await this.store();
  }

  private isStored(board: BoardKeys): boolean {
    const key = this.keyOf(board);
    return key !== undefined && this.stored?.get(key) === this.boards.get(key);
  }

  block(board: BoardKeys): void {
    const known = this.of(board);
    if (known && known.state !== 'blocked') this.change(board, { ...known, state: 'blocked' });
  }

  /** Completes when it is on disk: who dies in between finds his own board again. */
  async opening(board: BoardKeys): Promise<void> {
    await this.load();
    const { state, session = null } = this.of(board) ?? { state: 'blocked' };
    this.change(board, { state, session, isOpening: true });
    await this.store();
  }

  /** The board stands blocked in a session that is not to be played in. */
  opened(board: BoardKeys, session: string | null): void {
    this.change(board, { state: 'blocked', session });
  }

  /**
   * It may shoot, and its game is over. Also one that was blocked before: it unlocks itself when it is switched on.
   * `session`: the one in which it was seen last, as far as it was seen.
   */
  abandon(board: BoardKeys, session: string | undefined): void {
    if (this.isAbandoned(board)) return;
    const known = this.of(board) ?? { session: null };
    this.change(board, { ...known, state: 'abandoned', ...(session !== undefined && { session }) });
  }

  /** Completes when all that was said of the boards is on disk. */
  async settled(): Promise<void> {
    await this.store();
  }

  /** The same of one that was not heard since the console's start. */
  abandonUnheard(serialNumber: string): void {
    const known = this.boards.get(serialKey(serialNumber) ?? '');
    if (known && known.state !== 'elsewhere') this.abandon({ id: known.heardAs, serialNumber }, undefined);
  }

  /** Nobody plays with them any more. */
  async abandonAll(): Promise<void> {
    await this.load();
    const isPlaying = ({ state }: ArmedBoard) => state === 'playing';
    if (![...this.boards.values()].some(isPlaying)) return;
    this.boards = new Map(
      [...this.boards].map(([key, board]) => [key, isPlaying(board) ? { ...board, state: 'abandoned' } : board]),
    );
    this.storeSoon();
  }

  /** Another console has begun a game of its own on it. */
  leave(board: BoardKeys): void {
    if (!this.isElsewhere(board)) this.change(board, { state: 'elsewhere', aloneSinceMs: Date.now() });
  }

  private keyOf({ id, serialNumber }: BoardKeys): string | undefined {
    const serial = serialKey(serialNumber);
    if (serial === null) return [...this.boards].find(([, { heardAs }]) => heardAs === id)?.[0];
    return [serial, id].find((key) => this.boards.has(key));
  }

  private change(board: BoardKeys, change: Omit<ArmedBoard, 'heardAs' | 'aloneSinceMs'> & Partial<ArmedBoard>): void {
    const before = this.keyOf(board);
    const others = [...this.boards].filter(([key]) => key !== before);
    const key = serialKey(board.serialNumber) ?? before ?? board.id;
    // A gun that is new in the hall brings nobody else along.
    const aloneSinceMs = this.entryOf(board)?.aloneSinceMs ?? this.aloneSinceMs;
    this.boards = new Map([...others, [key, { aloneSinceMs, ...change, heardAs: board.id }]]);
    this.storeSoon();
  }

  /** Whatever has kept the tablet from writing: after a restart the gun would pass for somebody else's. */
  private storeSoon(): void {
    this.store().catch((error) => {
      logFailure('remember which boards are armed', error);
      this.retry ??= setTimeout(() => {
        this.retry = undefined;
        this.storeSoon();
      }, retryMs);
    });
  }

  private async store(): Promise<void> {
    await this.load();
    await this.storage.run(async () => {
      const { boards } = this;
      if (boards === this.stored) return;
      const preferences = await this.openPreferences();
      const text = JSON.stringify(Object.fromEntries(boards));
      if (!(await preferences.set(armedBoardsKey, text))) throw new StorageFullError();
      this.stored = boards;
    });
  }
}

function decode(value: unknown): Boards {
  if (typeof value !== 'string') return new Map();
  try {
    const document = parseJson(value);
    const entries = isObject(document) ? Object.entries(document) : [];
    return new Map(
      entries.flatMap(([key, entry]) => {
        const board = boardOf(key, entry);
        return board ? [[key, board] as const] : [];
      }),
    );
  } catch (error) {
    logFailure('decode the armed boards', error);
    return new Map();
  }
}

/** Release 1.0 has stored the bare state under the radio's id. */
function boardOf(key: string, entry: unknown): ArmedBoard | undefined {
  const { state, session, isOpening, aloneSinceMs, heardAs } = isObject(entry) ? entry : { state: entry, heardAs: key };
  if (!isState(state) || typeof heardAs !== 'string') return undefined;
  const isKnown = typeof session === 'string' || session === null;
  return {
    state,
    heardAs,
    aloneSinceMs: typeof aloneSinceMs === 'number' ? aloneSinceMs : Date.now(),
    ...(isKnown && { session }),
    ...(isOpening === true && { isOpening }),
  };
}

function isState(value: unknown): value is ArmedBoard['state'] {
  return states.some((state) => state === value);
}
