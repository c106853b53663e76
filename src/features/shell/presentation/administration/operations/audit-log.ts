import { looksOffline } from '@/core/api';
import { Epoch } from '@/core/async';
import { ChangeNotifier } from '@/core/state';
import { operatorText } from '@/core/ui/operator-text';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeAuditEvent } from '@/features/range/domain';

/** The pages of the server's log that the operator has turned to so far. */
export class AuditLog extends ChangeNotifier {
  events: readonly RangeAuditEvent[] = [];
  error: string | undefined;
  /** The latest page comes when the server is back. */
  isWaiting = false;
  isLoading = true;
  isLoadingMore = false;
  private nextOffset: number | undefined;
  private readonly operations: Pick<RangeOperationsController, 'listAudit'>;
  /** A refresh makes every page that is still on its way an old one. */
  private readonly refreshes = new Epoch();
  private present = this.refreshes.next();

  constructor(operations: Pick<RangeOperationsController, 'listAudit'>) {
    super();
    this.operations = operations;
  }

  get hasMore(): boolean {
    return this.nextOffset !== undefined;
  }

  /** Begins anew with the latest page. */
  async load(): Promise<void> {
    this.present = this.refreshes.next();
    this.isLoading = true;
    await this.take(0, []);
  }

  async loadMore(): Promise<void> {
    if (this.isLoading || this.isLoadingMore || this.nextOffset === undefined) return;
    this.isLoadingMore = true;
    await this.take(this.nextOffset, this.events);
  }

  private async take(offset: number, known: readonly RangeAuditEvent[]): Promise<void> {
    const turn = this.present;
    this.notify();
    try {
      const page = await this.operations.listAudit(offset);
      if (!turn.live) return;
      // The log grows while somebody reads it, so an entry may come again on the next page.
      this.events = [...new Map([...known, ...page.events].map((event) => [event.id, event])).values()];
      this.nextOffset = page.nextOffset;
      this.error = undefined;
      this.isWaiting = false;
    } catch (error) {
      if (!turn.live) return;
      this.error = operatorText(error, 'Попробуйте ещё раз.', { any: true });
      this.isWaiting = this.isLoading && looksOffline(error);
    }
    this.isLoading = false;
    this.isLoadingMore = false;
    this.notify();
  }
}
