import type { HubReach } from '../hub/hub-journal';

/**
 * Whether a shot has hit is decided once nobody can tell anything more about it:
 *
 * 1. Its game is over, or is no game of this console any more.
 * 2. Everybody has told what happened up to the moment by which a target that was hit has fallen. Whoever does not is
 *    waited for so long after the end, or after the console has begun to listen:
 */
const patienceMs = {
  /** A board that plays has no link. Its player may have hit the same target. */
  board: 20_000,
  /** The hub has no link. */
  hub: 20_000,
  /** The hub is there, but does not hear the target: it is broken, or starts anew. */
  target: 20_000,
  /** The hub has a link, and first has to find its targets or to take firmware. */
  hubAtWork: 180_000,
};

/**
 * 3. Without the hub the result is shown as it is by then, and names nobody. The shots go on waiting, since the hub notes
 * what its targets do as long as it runs, and has forgotten the first of it after so long:
 */
const hubRemembersMs = 6 * 60 * 60 * 1000;

/** 4. A hit at a target that the structure does not know is kept until somebody who may add it comes by, or for so long. */
export const unknownTargetMs = 30 * 24 * 60 * 60 * 1000;

export type Awaited = keyof typeof patienceMs;

/** Who can tell something of shots and falls, and up to when each has told everything. All by the running clock. */
export interface Witnesses {
  readonly boardsToldUntilUs: number;
  readonly hub: {
    readonly reach: HubReach;
    readonly marks: { readonly toldUntilUs: number; toldOfUntilUs(targetUid: string): number };
  };
  /** The boards of the targets that a game can hit. Who was silent since before its first shot has nothing to tell. */
  readonly targetUids: ReadonlySet<string>;
}

/** Who has not told yet what happened until then. A gun that is dead for the day does not make up for a hub at work. */
export function awaitedUntil(momentUs: number, { boardsToldUntilUs, hub, targetUids }: Witnesses): readonly Awaited[] {
  const ofHub = awaitedOfHub(momentUs, hub, targetUids);
  return [...(boardsToldUntilUs < momentUs ? ['board' as const] : []), ...(ofHub ? [ofHub] : [])];
}

function awaitedOfHub(
  momentUs: number,
  { marks, reach }: Witnesses['hub'],
  targetUids: Witnesses['targetUids'],
): Awaited | undefined {
  const hasToldOfAll = [...targetUids].every((uid) => marks.toldOfUntilUs(uid) >= momentUs);
  if (hasToldOfAll && marks.toldUntilUs >= momentUs) return undefined;
  if (reach === 'away') return 'hub';
  return reach === 'busy' || marks.toldUntilUs < momentUs ? 'hubAtWork' : 'target';
}

/** `momentUs`: by then everything has happened that the hub could tell. Nothing when it is not the hub that is awaited. */
export function hubAwaitedUntilUs(momentUs: number, awaited: readonly Awaited[]): number | undefined {
  const isHub = awaited.some((one) => one === 'hub' || one === 'hubAtWork');
  return isHub ? momentUs + hubRemembersMs * 1000 : undefined;
}

/** Also when nobody is awaited. */
export function isPatienceOver(awaited: readonly Awaited[], waitedMs: number): boolean {
  return awaited.every((one) => waitedMs >= patienceMs[one]);
}
