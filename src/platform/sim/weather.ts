/** The least and the most; in between everything is as likely. */
export type Span = readonly [number, number];

/** How slowly and how unreliably a range answers: its server, its radio and the storage of its tablets. */
export interface Weather {
  /** From a request to the server's answer. */
  readonly answerMs: Span;
  /** A link carries packets only at its ticks, which are so far apart; 0: at any time. */
  readonly intervalMs: Span;
  /** So long nobody notices that a link is lost. */
  readonly silentMs: Span;
  /** After so long a link breaks by itself. */
  readonly linkLastsMs?: Span;
  readonly writeMs: Span;
  /** So many of a hundred writes are refused. */
  readonly refusedWrites: number;
  /** Draws from the spans; whoever wants the same weather twice brings his own. */
  readonly random?: { next(): number };
}

const usually = { next: Math.random };

/** What one answer, one link or one write gets. */
export function drawn({ random = usually }: Weather, [least, most]: Span): number {
  return least === most ? least : least + random.next() * (most - least);
}

export const weathers = {
  /** For tests that need exact times. */
  fair: { answerMs: [0, 0], intervalMs: [0, 0], silentMs: [0, 0], writeMs: [0, 0], refusedWrites: 0 },
  ordinary: { answerMs: [60, 250], intervalMs: [30, 30], silentMs: [500, 4000], writeMs: [1, 8], refusedWrites: 0 },
  storm: {
    answerMs: [200, 900],
    intervalMs: [30, 50],
    silentMs: [1000, 6000],
    linkLastsMs: [15_000, 120_000],
    writeMs: [5, 150],
    refusedWrites: 2,
  },
} as const satisfies Record<string, Weather>;

export type WeatherName = keyof typeof weathers;
