import { Fields } from '../server/fields';
import { refuse, refuseField } from '../server/server-error';
import { type BoardVariant, boardVariants } from './board-variants';
import type { BoardYard } from './board-yard';
import { firmwareFaults, type VirtualBoard } from './virtual-board';

type Json = Readonly<Record<string, unknown>>;
type Control = (board: VirtualBoard, value: Fields, name: string) => void;

/** In the order in which one request carries them out. */
const CONTROLS: Readonly<Record<string, Control>> = {
  variant: (board, value, name) => board.fit(value.oneOf(name, Object.keys(boardVariants) as BoardVariant[])),
  phoneBond: (board, value, name) => Object.assign(board.bonds, { phone: flag(value, name) }),
  boardBond: (board, value, name) => Object.assign(board.bonds, { board: flag(value, name) }),
  chipIdMissing: (board, value, name) => Object.assign(board.faults, { chipIdMissing: flag(value, name) }),
  loseWrites: (board, value, name) => Object.assign(board.faults, { loseWrites: value.int(name, { min: 0 }) }),
  loseAnswers: (board, value, name) => Object.assign(board.faults, { loseAnswers: value.int(name, { min: 0 }) }),
  // Slower ones would arrive after the console has given them up, which no radio does.
  answerDelayMs: (board, value, name) =>
    Object.assign(board.faults, { answerDelayMs: value.int(name, { min: 0, max: 9000 }) }),
  firmware: (board, value, name) => Object.assign(board.faults, { firmware: value.oneOf(name, firmwareFaults) }),
  autoOffAfterMs: (board, value, name) => {
    board.faults.autoOffAfterMs = value.int(name, { min: 100, max: 86_400_000 });
    board.watchAutoOff();
  },
  ringSize: (board, value, name) => Object.assign(board.ring, { capacity: value.int(name, { min: 1 }) }),
  power: (board, value, name) => board.switchPower(flag(value, name)),
  inRange: (board, value, name) => board.moveInRange(flag(value, name)),
  dropLink: (board, value, name) => flag(value, name) && board.dropLink(),
  replaceSession: (board, value, name) => flag(value, name) && board.openSession(),
  fire: (board, value, name) => board.fire(value.int(name, { min: 1, max: 10_000 }), interval(value)),
  intervalMs: (_board, value) => void interval(value),
};

/** Answers "boards" and "boards/<serial>"; undefined for every other name. */
export function controlBoards(yard: BoardYard, method: string, path: string, body: Json): object | undefined {
  const [, serial] = path.match(/^boards(?:\/([^/]+))?$/) ?? [undefined, undefined];
  if (path === 'boards' && method === 'GET') return { boards: yard.boards.map(boardState) };
  if (serial === undefined) return undefined;
  const board = yard.board(decodeURIComponent(serial));
  if (!board) return refuse(404, 'not_found', `The range has no board "${serial}".`);
  if (method === 'POST') control(board, body);
  return boardState(board);
}

function control(board: VirtualBoard, body: Json): void {
  for (const name of Object.keys(body)) if (!Object.hasOwn(CONTROLS, name)) refuseField(name, 'unknown');
  const value = new Fields(body);
  for (const [name, apply] of Object.entries(CONTROLS)) if (value.sent(name)) apply(board, value, name);
}

export type BoardState = ReturnType<typeof boardState>;

function boardState(board: VirtualBoard) {
  const { make, faults, bonds, ring, limits, abilities } = board;
  return {
    serial: make.serialNumber,
    name: board.shownName,
    model: make.model,
    firmwareVersion: abilities.firmwareVersion,
    power: board.power,
    inRange: board.inRange,
    connected: board.connected,
    shots: limits.shots,
    timeSeconds: limits.timeSeconds,
    semiAutomaticOnly: board.semiAutomaticOnly,
    totalShots: board.statistics.totalShots,
    batteryPercent: board.batteryPercent,
    initialShots: board.initialShots,
    autoOff: board.autoOff,
    session: ring.state,
    variant: board.variant,
    phoneBond: bonds.phone,
    boardBond: bonds.board,
    ringSize: ring.capacity,
    ...faults,
  };
}

function flag(value: Fields, name: string): boolean {
  return value.optionalFlag(name) ?? value.refuse(name, 'missing');
}

function interval(value: Fields): number | undefined {
  return value.optionalInt('intervalMs', { min: 0, max: 60_000 });
}
