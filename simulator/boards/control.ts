/*
 * Lets a request look at the boards of a range and change them. The path picks the board, then
 * carryOut applies the body's fields through the table of controls, and the board's state after
 * that is the answer. A control checks its value through the fields helper before it acts. The
 * order of the table counts, since one request may set faults, power and range and then fire.
 */
import { type Controls, carryOut } from '../controls';
import type { Fields } from '../server/fields';
import { refuse } from '../server/server-error';
import { type BoardVariant, boardVariants } from './board-variants';
import type { BoardYard } from './board-yard';
import { firmwareFaults, type VirtualBoard } from './virtual-board';

type Json = Readonly<Record<string, unknown>>;
/** Where the bullets of a board go. */
type Aim = (address: number) => void;
type Handled = { readonly board: VirtualBoard; readonly aim: Aim };

/** In the order in which one request carries them out. */
const CONTROLS: Controls<Handled> = {
  // The accepted names are the keys of boardVariants, so a variant added there can be chosen here
  // at once.
  variant: ({ board }, value, name) => board.fit(value.oneOf(name, Object.keys(boardVariants) as BoardVariant[])),
  phoneBond: ({ board }, value, name) => Object.assign(board.bonds, { phone: value.flag(name) }),
  boardBond: ({ board }, value, name) => Object.assign(board.bonds, { device: value.flag(name) }),
  chipIdMissing: ({ board }, value, name) => Object.assign(board.faults, { chipIdMissing: value.flag(name) }),
  loseWrites: ({ board }, value, name) => Object.assign(board.faults, { loseWrites: value.int(name, { min: 0 }) }),
  loseAnswers: ({ board }, value, name) => Object.assign(board.faults, { loseAnswers: value.int(name, { min: 0 }) }),
  // Slower ones would arrive after the console has given them up, which no radio does.
  answerDelayMs: ({ board }, value, name) =>
    Object.assign(board.faults, { answerDelayMs: value.int(name, { min: 0, max: 9000 }) }),
  firmware: ({ board }, value, name) => Object.assign(board.faults, { firmware: value.oneOf(name, firmwareFaults) }),
  autoOffAfterMs: ({ board }, value, name) => {
    board.faults.autoOffAfterMs = value.int(name, { min: 100, max: 86_400_000 });
    // Called after the new time is set, so that the watch can go by it.
    board.watchAutoOff();
  },
  ringSize: ({ board }, value, name) => Object.assign(board.ring, { capacity: value.int(name, { min: 1 }) }),
  power: ({ board }, value, name) => board.switchPower(value.flag(name)),
  inRange: ({ board }, value, name) => board.moveInRange(value.flag(name)),
  // False is accepted and does nothing; it does not bring a link back.
  dropLink: ({ board }, value, name) => value.flag(name) && board.dropLink(),
  replaceSession: ({ board }, value, name) => value.flag(name) && board.openSession(),
  // Also reads "at" and "intervalMs" from the same request. Without "at" no aim is passed on, so 0
  // must stay distinct from undefined: it is a valid address.
  fire: ({ board, aim }, value, name) => {
    const at = value.optionalInt('at', { min: 0, max: 254 });
    const hit = at === undefined ? undefined : () => aim(at);
    board.fire(value.int(name, { min: 1, max: 10_000 }), interval(value), hit);
  },
  // Acts on nothing by itself: fire reads the value, and this entry refuses it when no shot is
  // asked for.
  at: (_, value, name) => value.sent('fire') || value.refuse(name, 'without a shot'),
  // Only checks the range, so a bad interval is refused even without fire.
  intervalMs: (_, value) => void interval(value),
};

/** Answers "boards" and "boards/<serial>"; undefined for every other name. */
export function controlBoards(yard: BoardYard, aim: Aim, method: string, path: string, body: Json): object | undefined {
  // For "boards/PLX-0001" the serial is "PLX-0001"; for "boards" and "boards/a/b" it is undefined.
  const [, serial] = path.match(/^boards(?:\/([^/]+))?$/) ?? [undefined, undefined];
  if (path === 'boards' && method === 'GET') return { boards: yard.boards.map(boardState) };
  if (serial === undefined) return undefined;
  const board = yard.board(decodeURIComponent(serial));
  if (!board) return refuse(404, 'not_found', `The range has no board "${serial}".`);
  // Other methods change nothing and get the present state.
  if (method === 'POST') carryOut(CONTROLS, { board, aim }, body);
  return boardState(board);
}

export type BoardState = ReturnType<typeof boardState>;

/**
 * The faults are spread in last, flat beside the other fields, so a fault named like one of them
 * would replace it.
 */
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
    boardBond: bonds.device,
    ringSize: ring.capacity,
    ...faults,
  };
}

/**
 * Shared by fire and intervalMs, so both hold to the same range; undefined when the request has no
 * interval.
 */
function interval(value: Fields): number | undefined {
  return value.optionalInt('intervalMs', { min: 0, max: 60_000 });
}
