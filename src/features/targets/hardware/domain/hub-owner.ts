import { FormatError } from '@/core/errors';
import { isObject } from '@/core/json';

/** Whether the hub, in this run of it, is rather for this console than for another one of the hall. */
export interface HubOwner {
  readonly bootId: number;
  readonly isHere: boolean;
}

export function hubOwnerIn(json: unknown): HubOwner {
  const { bootId, isHere } = isObject(json) ? json : {};
  if (typeof bootId !== 'number' || typeof isHere !== 'boolean') throw new FormatError('Not an owner of a hub.');
  return { bootId, isHere };
}
