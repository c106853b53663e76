import type { Actions } from './kernel';

export const auditActions: Actions = {};
