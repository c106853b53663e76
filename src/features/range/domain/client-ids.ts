import { hex } from '@/core/bytes';
import { type RandomBytes, secureRandom, sha256Hex } from '@/core/crypto';
import { ArgumentError } from '@/core/errors';
import { cloneJson } from '@/core/json';
import { isClientId } from '@/core/record';

const prefixes = { request: 'req', event: 'evt' } as const;
export type ClientIdKind = keyof typeof prefixes;

/** Makes the ids by which the server recognises a repeated request or event. */
export class ClientIdGenerator {
  private readonly random: RandomBytes;

  constructor(random: RandomBytes = secureRandom) {
    this.random = random;
  }

  nextRequestId(): string {
    return `${prefixes.request}_${randomUuid(this.random)}`;
  }

  nextEventId(): string {
    return `${prefixes.event}_${randomUuid(this.random)}`;
  }

  /** The same namespace and parts give the same id on every device and at every time. */
  static stableRequestId(namespace: string, parts: readonly unknown[]): string {
    return stableId('request', namespace, parts);
  }

  static stableEventId(namespace: string, parts: readonly unknown[]): string {
    return stableId('event', namespace, parts);
  }

  static isValid(text: string): boolean {
    return isClientId(text);
  }
}

/** A shot keeps its id however often it is read from the board's memory; the hits of targets refer to it. */
export function physicalShotId(shot: {
  readonly deviceIdentity: string;
  readonly bootId: string;
  readonly sessionId: number;
  readonly sequence: number;
}): string {
  const { deviceIdentity, bootId, sessionId, sequence } = shot;
  return ClientIdGenerator.stableEventId('kelo.range.physical-shot.palvex.v4', [
    deviceIdentity,
    bootId,
    sessionId,
    sequence,
  ]);
}

function stableId(kind: ClientIdKind, namespace: string, parts: readonly unknown[]): string {
  const space = namespace.trim();
  if (!space) throw new ArgumentError('must not be empty', 'namespace', namespace);
  if (parts.length === 0) throw new ArgumentError('must not be empty', 'parts', parts);
  const prefix = prefixes[kind];
  const text = JSON.stringify([prefix, space, cloneJson(parts, 'parts')]);
  return `${prefix}_${sha256Hex(text).slice(0, 40)}`;
}

function randomUuid(random: RandomBytes): string {
  const bytes = Uint8Array.from(random(16));
  bytes[6] = ((bytes[6] ?? 0) & 0x0f) | 0x40;
  bytes[8] = ((bytes[8] ?? 0) & 0x3f) | 0x80;
  return hex(bytes).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}
