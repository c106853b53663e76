import { ByteReader, ByteWriter } from '@/core/bytes';

/** Requests of a few bytes that a target answers with its status alone. */

export interface MotorTuning {
  /** 1 to 3 go to the position of a setting, 4 moves by the steps. */
  readonly mode: number;
  readonly steps: number;
}

export const MotorTuning = {
  encode({ mode, steps }: MotorTuning): Uint8Array {
    return new ByteWriter().u8(mode).u16(steps).done();
  },

  decode(payload: Uint8Array): MotorTuning {
    const reader = new ByteReader(payload);
    const tuning = { mode: reader.u8(), steps: reader.u16() };
    reader.end();
    return tuning;
  },
};

export interface TestLeds {
  /** Without it the target drives its lamps itself. */
  readonly override: boolean;
  readonly green: boolean;
  readonly red: boolean;
}

export const TestLeds = {
  encode({ override, green, red }: TestLeds): Uint8Array {
    return Uint8Array.of((override ? 1 : 0) | (green ? 2 : 0) | (red ? 4 : 0));
  },

  decode(payload: Uint8Array): TestLeds {
    const mask = new ByteReader(payload).u8();
    return { override: (mask & 1) !== 0, green: (mask & 2) !== 0, red: (mask & 4) !== 0 };
  },
};

/** How often a target is to go up and down. */
export const CycleCount = {
  encode: (count: number): Uint8Array => new ByteWriter().u16(count).done(),
  decode: (payload: Uint8Array): number => new ByteReader(payload).u16(),
};
