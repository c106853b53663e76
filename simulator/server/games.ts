/*
 * Exports an empty table, so no action comes from here.
 */
import type { Actions } from './kernel';

export const gamesActions: Actions = {};
