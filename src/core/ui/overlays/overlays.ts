import type { ReactNode } from 'react';
import { ChangeNotifier } from '@/core/state';

export interface Overlay {
  readonly id: number;
  readonly kind: 'page' | 'sheet';
  readonly render: (close: (result?: unknown) => void) => ReactNode;
  readonly lastsWith: Ground;
  readonly closing: boolean;
  readonly close: (result?: unknown) => void;
}

/**
 * What an overlay works with; it goes together with that. A list of all locations outlives the `screen` of one, a pairing
 * notice also the `person`.
 */
type Ground = 'screen' | 'person' | 'console';

interface OverlayOptions {
  /** The present screen, where nothing else is said. */
  readonly lastsWith?: Ground;
}

/** How long a closed sheet or page may still be seen leaving. */
export const leavingMs = 200;

/** The pages, sheets and dialogs that lie over the present screen, the newest last. */
class OverlayStack extends ChangeNotifier {
  private entries: readonly Overlay[] = [];
  private readonly locks = new Set<number>();
  private nextId = 1;
  private lastChange = Number.NEGATIVE_INFINITY;

  get list(): readonly Overlay[] {
    return this.entries;
  }

  /** When something opened or closed, on the page's own clock. */
  get changedAt(): number {
    return this.lastChange;
  }

  open<T>(
    kind: Overlay['kind'],
    render: (close: (result?: T) => void) => ReactNode,
    options: OverlayOptions = {},
  ): Promise<T | undefined> {
    const id = this.nextId++;
    return new Promise((resolve) => {
      const close = (result?: unknown) => {
        if (this.leave(id)) resolve(result as T | undefined);
      };
      const entry: Overlay = { id, kind, render, lastsWith: options.lastsWith ?? 'screen', closing: false, close };
      this.entries = [...this.entries, entry];
      this.lastChange = performance.now();
      this.notify();
    });
  }

  /** While locked (a submit runs), neither the back gesture nor a tap outside closes it. */
  setLocked(id: number, locked: boolean): void {
    if (locked) this.locks.add(id);
    else this.locks.delete(id);
  }

  isLocked(id: number): boolean {
    return this.locks.has(id);
  }

  /** The back gesture: closes the top one. True when there was one, also a locked one. */
  back(): boolean {
    const top = this.entries.findLast((entry) => !entry.closing);
    if (!top) return false;
    if (!this.isLocked(top.id)) top.close();
    return true;
  }

  /** The screen below was replaced, or the person has gone. */
  clear(gone: 'screen' | 'person' = 'person'): void {
    const going = gone === 'screen' ? ['screen'] : ['screen', 'person'];
    for (const entry of [...this.entries].reverse()) {
      if (going.includes(entry.lastsWith)) entry.close();
    }
  }

  private leave(id: number): boolean {
    const open = this.entries.some((entry) => entry.id === id && !entry.closing);
    if (!open) return false;
    this.locks.delete(id);
    this.entries = this.entries.map((entry) => (entry.id === id ? { ...entry, closing: true } : entry));
    this.lastChange = performance.now();
    this.notify();
    setTimeout(() => {
      this.entries = this.entries.filter((entry) => entry.id !== id);
      this.notify();
    }, leavingMs);
    return true;
  }
}

export const overlays = new OverlayStack();

/** Shows a sheet or dialog; gives its result, or nothing when it was dismissed. */
export function openSheet<T>(
  render: (close: (result?: T) => void) => ReactNode,
  options?: OverlayOptions,
): Promise<T | undefined> {
  return overlays.open('sheet', render, options);
}

/** Shows a page over the present screen; gives its result when it is left. */
export function openPage<T = void>(
  render: (close: (result?: T) => void) => ReactNode,
  options?: OverlayOptions,
): Promise<T | undefined> {
  return overlays.open('page', render, options);
}
