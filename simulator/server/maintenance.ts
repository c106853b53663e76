/*
 * Exports an action table that has no entries.
 */
import type { Actions } from './kernel';

export const maintenanceActions: Actions = {};
