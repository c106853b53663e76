import { ArgumentError } from '@/core/errors';

const userIdPattern = /^[A-Za-z0-9_-]{1,128}$/;

/**
 * Every user has files of their own. Characters that a name cannot hold are refused, not replaced: two users would
 * share a file, and nobody could erase it.
 */
export function userFiles(userId: string) {
  if (!userIdPattern.test(userId)) throw new ArgumentError('Invalid user id.', 'userId', '<redacted>');
  return { offlineStore: `kelo_offline_${userId}.sqlite`, outbox: `kelo_outbox_${userId}.sqlite` };
}
