/*
 * Exports a table of actions that holds no entries.
 */
import type { Actions } from './kernel';

export const outboxRowsActions: Actions = {};
