import type { RangeApiResponse } from './envelope';

export type QueryValue = string | number | boolean | null | undefined;
export type JsonObject = Readonly<Record<string, unknown>>;

/** Authorised calls of the range server, as repositories and queues need them. The session implements it. */
export interface RangeServerCalls {
  authorizedGet(action: string, query?: Readonly<Record<string, QueryValue>>): Promise<RangeApiResponse>;
  authorizedPost(action: string, body?: JsonObject): Promise<RangeApiResponse>;
  authorizedPatch(action: string, body?: JsonObject): Promise<RangeApiResponse>;
}
