import { unawaited } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import { openSheet } from '@/core/ui';
import type { TargetHub } from '../../../hardware/application/target-hub';
import { BatchProgressDialog } from './batch-dialogs';
import { BatchProgress } from './batch-progress';
import { type FirmwareBatch, type FirmwareOffer, signatureOf } from './firmware-batch';
import { installBatch } from './install-batch';

const all = new WeakMap<TargetHub, HubUpdates>();

/** What is asked about and installed at one hub, one thing at a time, whichever screens come and go meanwhile. */
export class HubUpdates extends ChangeNotifier {
  private readonly hub: TargetHub;
  private readonly offered = new Set<string>();
  private busy = false;
  private window: Promise<unknown> | undefined;
  private progress: BatchProgress | undefined;

  private constructor(hub: TargetHub) {
    super();
    this.hub = hub;
  }

  static of(hub: TargetHub): HubUpdates {
    const updates = all.get(hub) ?? new HubUpdates(hub);
    all.set(hub, updates);
    return updates;
  }

  /** Under way, or ended and not read yet. */
  get batch(): BatchProgress | undefined {
    return this.progress;
  }

  get isBusy(): boolean {
    return this.busy;
  }

  /** Each release is offered for a device once, until the console starts anew. */
  isNew = (offer: FirmwareOffer): boolean => !this.offered.has(signatureOf(offer));

  markOffered({ offers }: FirmwareBatch): void {
    for (const offer of offers) this.offered.add(signatureOf(offer));
  }

  occupy(work: () => Promise<void>): void {
    if (this.busy) return;
    this.busy = true;
    const done = work().finally(() => {
      this.busy = false;
      this.notify();
    });
    unawaited(done, 'update the firmware of targets');
  }

  /** Ends when every device is through and the result can be read; true when nothing is left to do. */
  async install(batch: FirmwareBatch): Promise<boolean> {
    const release = this.hub.traffic.begin('update');
    const progress = new BatchProgress(this.hub, batch.offers);
    this.markOffered(batch);
    this.progress = progress;
    this.notify();
    this.open();
    const isSettled = await installBatch(this.hub, batch, progress).finally(release);
    if (!isSettled) for (const offer of batch.offers) this.offered.delete(signatureOf(offer));
    // Who looks at it closes it; who does not only needs to hear of what went wrong.
    if (this.window) await this.window;
    else if (progress.succeeded) this.forget(progress);
    return progress.succeeded;
  }

  /** Shows the progress, or the result. */
  open(): void {
    const { hub, progress } = this;
    if (!progress || this.window) return;
    this.window = openSheet((close) => <BatchProgressDialog hub={hub} progress={progress} onClose={close} />).then(
      () => {
        this.window = undefined;
        if (progress.finished) this.forget(progress);
      },
    );
  }

  private forget(progress: BatchProgress): void {
    progress.dispose();
    if (this.progress === progress) this.progress = undefined;
    this.notify();
  }
}
