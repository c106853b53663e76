/*
 * Exports a table of actions that has no entries.
 */
import type { Actions } from './kernel';

export const statisticsActions: Actions = {};
