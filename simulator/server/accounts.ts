import type { Actions } from './kernel';

export const accountsActions: Actions = {};
