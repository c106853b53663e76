import type { BoardConnection } from '@/platform/board-connection';
import type { BleAdvertisement, Unsubscribe } from '@/platform/ports';

/** What the radio hears of the simulated range: its boards themselves in Node, a socket to them in the browser. */
export interface RadioAir {
  /** Reports every device again and again until it is unsubscribed. */
  scan(listener: (advertisement: BleAdvertisement) => void): Unsubscribe;
  connect(id: string, timeoutMs: number): Promise<BoardConnection>;
}
