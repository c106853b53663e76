/*
 * Builds a board connection whose methods are only messages to another process. Calls go out
 * through RemoteCalls, and news comes back through the broadcasts of LinkEvents, to which the
 * connection's listeners subscribe. The facts of the link decide at the start whether there is a
 * pairing or a shots part at all.
 */
import { Broadcast } from '@/core/state';
import type {
  BoardConnection,
  BoardLimits,
  BoardStatistics,
  PairingAccess,
  ShotBuffer,
} from '@/platform/board-connection';
import { type LinkFacts, type LinkPart, linkCalls } from './radio-protocol';

/** What the board tells of itself while the link stands. */
export class LinkEvents {
  readonly limits = new Broadcast<BoardLimits>();
  readonly statistics = new Broadcast<BoardStatistics>();
  readonly battery = new Broadcast<number>();
  readonly progress = new Broadcast<number>();
  readonly closed = new Broadcast<void>();

  /** Nothing is heard of a closed link. */
  close(): void {
    // The stream "closed" is not in this loop, because it still has to tell its listeners of the
    // end before it is closed itself.
    for (const stream of [this.limits, this.statistics, this.battery, this.progress]) stream.close();
    this.closed.emit();
    this.closed.close();
  }
}

export interface RemoteCalls {
  call(part: LinkPart, name: string, args: readonly unknown[]): Promise<unknown>;
  upload(image: Uint8Array): Promise<unknown>;
}

function nothing(): void {}

/** A connection whose board is in another process. */
export function remoteBoard(id: string, facts: LinkFacts, events: LinkEvents, remote: RemoteCalls): BoardConnection {
  // A name "a" in the list of a part becomes a method for which a(1) calls remote.call(part, 'a',
  // [1]).
  const forward = <T>(part: LinkPart) =>
    Object.fromEntries(
      linkCalls[part].map((name) => [name, (...args: unknown[]) => remote.call(part, name, args)]),
    ) as T;
  // The forwarded calls are spread first, so a property below wins over a forwarded one of the
  // same name.
  return {
    ...forward<Pick<BoardConnection, (typeof linkCalls.board)[number]>>('board'),
    id,
    limitsAccess: facts.limitsAccess,
    nameAccess: facts.nameAccess,
    pairing: facts.pairing ? forward<PairingAccess>('pairing') : null,
    shots: facts.shots ? forward<ShotBuffer>('shots') : null,
    // A lost link is closed, too.
    close: () => remote.call('board', 'close', []).then(nothing, nothing),
    onClosed: (listener) => events.closed.listen(listener),
    onLimits: (listener) => events.limits.listen(listener),
    onStatistics: (listener) => events.statistics.listen(listener),
    onBattery: (listener) => events.battery.listen(listener),
    async uploadFirmware(image, progress) {
      // Listening starts before the upload, so that no early progress is missed, and ends with it,
      // even if it fails.
      const unsubscribe = events.progress.listen(progress);
      await remote.upload(image).finally(unsubscribe);
    },
  };
}
