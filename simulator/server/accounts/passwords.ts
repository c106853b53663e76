import { createHash } from 'node:crypto';

/** Keeps passwords out of dumps of the simulated world; no protection for real ones. */
export function hashPassword(userId: string, password: string): string {
  return createHash('sha256').update(`${userId}:${password}`).digest('hex');
}
