/*
 * Exports an action table, empty like the one for maintenance.
 */
import type { Actions } from './kernel';

export const offlineActions: Actions = {};
