/*
 * Runs a piece of work on a board and turns its failure into a BoardLinkError whose kind tells
 * what happened, with the message kept.
 */
import { FormatError, StateError, TimeoutError } from '@/core/errors';
import { BoardLinkError, type BoardLinkErrorKind } from '@/platform/board-connection';
import { GattError } from '@/platform/ports';

/** What became of an operation on a board, in the words of those who command it. */
function boardError(error: unknown): unknown {
  const kind = kindOf(error);
  return kind ? new BoardLinkError(kind, (error as Error).message) : error;
}

/**
 * What fits none of these classes gives undefined, and boardError then hands it on unchanged.
 */
function kindOf(error: unknown): BoardLinkErrorKind | undefined {
  if (error instanceof TimeoutError) return 'timeout';
  if (error instanceof StateError) return 'disconnected';
  if (error instanceof GattError) return 'rejected';
  return error instanceof FormatError ? 'malformed' : undefined;
}

export async function onBoard<T>(work: Promise<T>): Promise<T> {
  try {
    return await work;
  } catch (error) {
    throw boardError(error);
  }
}
