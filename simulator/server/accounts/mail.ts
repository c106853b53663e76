import { randomBytes } from 'node:crypto';
import type { SimLetter } from '../records';
import type { ServerWorld } from '../world';

/** A secret for a link in a letter. */
export function letterToken(): string {
  return randomBytes(24).toString('base64url');
}

export function sendLetter(world: ServerWorld, letter: Omit<SimLetter, 'sent_at'>): void {
  world.mail.push({ ...letter, sent_at: new Date(world.now()).toISOString() });
}
