import { openRecord, sealRecord } from './record';

export interface BoardSettings {
  /** The board hangs up by itself after a while. */
  readonly autoOff: boolean;
  /** The selector is held at single shots. The board alone changes it. */
  readonly singleShotsOnly: boolean;
}

export const BoardSettings = {
  encode({ autoOff, singleShotsOnly }: BoardSettings): Uint8Array {
    return sealRecord(Uint8Array.of(Number(singleShotsOnly), Number(autoOff)));
  },

  decode(value: Uint8Array): BoardSettings {
    const fields = openRecord(value, 2);
    return { singleShotsOnly: fields.u8() !== 0, autoOff: fields.u8() !== 0 };
  },
};
