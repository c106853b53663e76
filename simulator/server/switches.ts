/** Faults and changes that a test or a person on the range floor plays on the server. */
export interface Switches {
  /** The connection drops without an answer. */
  outage?: boolean;
  /** Milliseconds by which an answer comes late, per action or "*". */
  delay?: Readonly<Record<string, number>>;
  /** How many more times an action is carried out and its answer lost. */
  lose?: Record<string, number>;
  fail?: Record<string, PlayedFailure>;
  /** Devices that look busy though they are free. */
  busy?: readonly string[];
  /** Shots above the effective limit are refused. */
  strictShots?: boolean;
  /** Milliseconds by which the server's clock is ahead. */
  clock?: number;
  /** The catalogues that name a newer release: "app", "boards", "hub", "targets". */
  releases?: readonly string[];
}

export interface PlayedFailure {
  readonly status: number;
  /** Absent: a page of HTML in place of the protocol's answer. */
  readonly code?: string;
  readonly message?: string;
  readonly details?: object;
  /** Absent: until cleared. */
  times?: number;
}
