/** Malformed data: a stored document, an answer of a server, a frame of a device. */
export class FormatError extends Error {
  override readonly name = 'FormatError';
}

/** A value that the caller should not have passed. */
export class ArgumentError extends Error {
  override readonly name: string = 'ArgumentError';
  readonly argument?: string;
  readonly value?: unknown;

  constructor(message: string, argument?: string, value?: unknown) {
    super(message);
    this.argument = argument;
    this.value = value;
  }
}

/** A value outside its allowed range; `argument` names it. */
export class ArgumentRangeError extends ArgumentError {
  override readonly name = 'ArgumentRangeError';
}

/** Only whole numbers between the bounds pass, both included. */
export function requireInRange(
  value: number,
  min: number,
  max: number,
  argument: string,
  message = 'Value not in range',
): number {
  if (Number.isInteger(value) && value >= min && value <= max) return value;
  throw new ArgumentRangeError(message, argument, value);
}

/** An operation refused in the present state. The message is meant for the operator. */
export class StateError extends Error {
  override readonly name: string = 'StateError';
}

/** The tablet keeps nothing now, and only a person can help that. */
export abstract class StorageError extends StateError {}

/** The tablet has refused to write. */
export class StorageFullError extends StorageError {
  override readonly name = 'StorageFullError';

  constructor() {
    super('Память планшета заполнена. Освободите место.');
  }
}

/** What is stored cannot be read now. Mostly it is there: the browser has lost its hold on the files. */
export class StorageDamagedError extends StorageError {
  override readonly name = 'StorageDamagedError';

  constructor() {
    super('Перезапустите приложение.');
  }
}

export class UnsupportedError extends Error {
  override readonly name = 'UnsupportedError';
}

export class TimeoutError extends Error {
  override readonly name = 'TimeoutError';
}

/** Parses JSON. The engine's own complaint quotes the text, which may hold a secret, so it is not passed on. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new FormatError('Malformed JSON.');
  }
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
