import { ByteWriter } from '@/core/bytes';
import { openRecord, sealRecord } from './record';

/** What the board reports: 0 to 255 each; 255 is unlimited, 0/0 is blocked. */
export interface BoardLimitsRecord {
  readonly shots: number;
  readonly timeSeconds: number;
  /** Null: the board is too old for this setting. */
  readonly initialShots: number | null;
}

export const BoardLimitsRecord = {
  encode({ shots, timeSeconds, initialShots }: BoardLimitsRecord): Uint8Array {
    const writer = new ByteWriter().u8(shots).u8(timeSeconds);
    return sealRecord((initialShots === null ? writer : writer.u8(initialShots)).done());
  },

  decode(value: Uint8Array): BoardLimitsRecord {
    const fields = openRecord(value, 2);
    const limits = { shots: fields.u8(), timeSeconds: fields.u8() };
    return { ...limits, initialShots: fields.remaining > 0 ? fields.u8() : null };
  },
};

/** What the board is to change; the rest stays as it is. */
export interface BoardLimitsChange {
  readonly limits?: { readonly shots: number; readonly timeSeconds: number };
  /** Holds the selector at single shots until the board is blocked. */
  readonly singleShotsOnly?: boolean;
  readonly initialShots?: number;
}

const changes = { limits: 1, singleShotsOnly: 2, initialShots: 4 } as const;

export const BoardLimitsChange = {
  encode({ limits, singleShotsOnly, initialShots }: BoardLimitsChange): Uint8Array {
    const what =
      (limits ? changes.limits : 0) |
      (singleShotsOnly ? changes.singleShotsOnly : 0) |
      (initialShots === undefined ? 0 : changes.initialShots);
    const fields = new ByteWriter()
      .u8(what)
      .u8(limits?.shots ?? 0)
      .u8(limits?.timeSeconds ?? 0);
    return sealRecord(fields.u8(initialShots ?? 0).done());
  },

  decode(value: Uint8Array): BoardLimitsChange {
    const fields = openRecord(value, 4);
    const what = fields.u8();
    const limits = { shots: fields.u8(), timeSeconds: fields.u8() };
    const initialShots = fields.u8();
    return {
      limits: what & changes.limits ? limits : undefined,
      singleShotsOnly: (what & changes.singleShotsOnly) !== 0,
      initialShots: what & changes.initialShots ? initialShots : undefined,
    };
  },
};
