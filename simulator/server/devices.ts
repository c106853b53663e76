/*
 * An empty action table: it maps no action name to a handler.
 */
import type { Actions } from './kernel';

export const devicesActions: Actions = {};
