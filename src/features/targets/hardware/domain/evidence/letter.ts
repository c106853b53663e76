import type { JsonObject } from '@/core/api';
import { Fields } from '@/core/json';
import { TargetHit } from '@/features/range/domain';
import { evidenceFamily } from './kept-shot';

/** Where the hub says that a target hangs, and which one it is. */
export interface TargetWhereabouts {
  readonly hubSerial: string | undefined;
  readonly targetUid: string | undefined;
  readonly cabinet: number | undefined;
  readonly shelf: number | undefined;
  readonly position: number | undefined;
}

interface HitLetter {
  readonly kind: 'hit';
  readonly gameId: string;
  readonly hit: TargetHit;
  /** The structure does not know the target yet: without it the server cannot take the hit. */
  readonly unknownTarget?: TargetWhereabouts | undefined;
  /** By the console's running clock. */
  readonly foundAtUs: number;
}

/** A target rose or fell. */
interface MovementLetter {
  readonly kind: 'movement';
  readonly event: JsonObject & { readonly client_event_id: string; readonly event_at: string };
}

/** What the server is to be told. It is written down first, so that after a restart it is told in the same words. */
export type Letter = HitLetter | MovementLetter;

export function letterId(letter: Letter): string {
  return letter.kind === 'hit' ? letter.hit.clientEventId : letter.event.client_event_id;
}

export function writeLetter(letter: Letter): JsonObject {
  return letter.kind === 'hit' ? { ...letter, hit: letter.hit.toJson() } : { ...letter };
}

export function letterIn(json: unknown): Letter {
  const f = new Fields(json, evidenceFamily, 'letter');
  if (f.text('kind') === 'movement') {
    const event = f.object('event');
    const named = { client_event_id: event.text('client_event_id'), event_at: event.text('event_at') };
    return { kind: 'movement', event: { ...event.json, ...named } };
  }
  const target = f.objectOpt('unknownTarget');
  return {
    kind: 'hit',
    gameId: f.text('gameId'),
    hit: TargetHit.fromJson(f.object('hit').json),
    foundAtUs: f.real('foundAtUs'),
    unknownTarget: target && {
      hubSerial: target.textOpt('hubSerial'),
      targetUid: target.textOpt('targetUid'),
      cabinet: target.intOpt('cabinet'),
      shelf: target.intOpt('shelf'),
      position: target.intOpt('position'),
    },
  };
}

/** Names of what is done once and for all, whoever tells of it again. */
export const doneKeys = {
  shot: (captureKey: string) => `shot ${captureKey}`,
  /** Some shot made it. */
  fall: (provenanceKey: string) => `fall ${provenanceKey}`,
  /** The server is told of it. */
  movement: (provenanceKey: string) => `movement ${provenanceKey}`,
};
