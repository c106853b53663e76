/** The hub as those of its parts see it that have something to tell. */
export interface ReportingHub {
  readonly running: boolean;
  /** A console listens and has asked for reports. */
  readonly reporting: boolean;
  readonly clock: { readonly bootId: number; readonly timeUs: number };
  report(code: number, payload: Uint8Array): void;
}
