/*
 * Exports an action table without entries; seeding targets happens elsewhere.
 */
import type { Actions } from './kernel';

export const targetsActions: Actions = {};
