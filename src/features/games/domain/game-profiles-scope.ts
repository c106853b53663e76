/*
 * Holds the three ids that together identify whose games are meant, and derives one local name
 * from them. Each id is trimmed and must not be blank.
 */
import { scopeDigest } from '@/core/crypto';
import { ArgumentError } from '@/core/errors';

interface GameProfilesScopeInit {
  readonly accountId: string;
  readonly organizationId: string;
  readonly locationId: string;
}

function required(value: string, name: string): string {
  const text = value.trim();
  if (text === '') throw new ArgumentError('must not be empty', name, value);
  return text;
}

/** Whose game presets, and of which location. */
export class GameProfilesScope {
  readonly accountId: string;
  readonly organizationId: string;
  readonly locationId: string;

  constructor({ accountId, organizationId, locationId }: GameProfilesScopeInit) {
    this.accountId = required(accountId, 'accountId');
    this.organizationId = required(organizationId, 'organizationId');
    this.locationId = required(locationId, 'locationId');
  }

  /** Names the scope on this device without showing its ids. */
  get localStorageFingerprint(): string {
    // The ids were trimmed in the constructor, so ' a ' and 'a' lead to the same fingerprint.
    return scopeDigest(this.accountId, this.organizationId, this.locationId);
  }
}
