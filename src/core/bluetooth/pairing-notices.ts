import { SerialQueue } from '@/core/async';
import { unawaited } from '@/core/log';
import type { BlePairingCompleted } from './pairing';

/** Completes when the operator has closed the notice. */
export type ShowPairingNotice = (event: BlePairingCompleted) => Promise<void>;

/** Tells the operator of newly paired devices: of each once in a run of the console, and one after another. */
export class PairingNotices {
  private readonly show: ShowPairingNotice;
  private readonly told = new Set<string>();
  private readonly queue = new SerialQueue();

  constructor(show: ShowPairingNotice) {
    this.show = show;
  }

  readonly add = (event: BlePairingCompleted): void => {
    const key = `${event.kind}:${event.remoteId}`;
    if (this.told.has(key)) return;
    this.told.add(key);
    unawaited(
      this.queue.run(() => this.show(event)),
      'show a pairing notice',
    );
  };
}
