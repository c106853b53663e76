/** First byte of the answer of a target that does not do as it is told. */
const codes = { unknownCommand: 1, badValue: 2, busy: 3, wrongState: 4, notReady: 5 } as const;

export class Refusal extends Error {
  readonly code: number;

  constructor(reason: keyof typeof codes) {
    super(`The target refuses: ${reason}.`);
    this.code = codes[reason];
  }
}
