/*
 * Exports an empty table of actions, so none come from here.
 */
import type { Actions } from './kernel';

export const staffActions: Actions = {};
