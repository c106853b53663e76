import type { Span } from '@/platform/sim/weather';

export const usualFallMs = 30;

/** From a shot at a target to its fall. */
export class FallTime {
  private readonly span: Span;
  private readonly random: { next(): number };

  constructor(span: Span = [usualFallMs, usualFallMs], random: { next(): number } = { next: Math.random }) {
    this.span = span;
    this.random = random;
  }

  /** No two targets are alike. */
  static drawn(random: { next(): number }): FallTime {
    const leastMs = 15 + 40 * random.next();
    return new FallTime([leastMs, leastMs + 2 + 6 * random.next()], random);
  }

  /** That of the next shot. */
  next(): number {
    const [leastMs, mostMs] = this.span;
    return leastMs + (mostMs - leastMs) * this.random.next();
  }
}
