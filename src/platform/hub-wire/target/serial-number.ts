import { accepted } from './commands';

/** The text with its length before it: request of SET_SERIAL, and the end of GET_SERIAL's reply. */
export const TargetSerialNumber = {
  toRequest(serial: string): Uint8Array {
    return Uint8Array.of(serial.length, ...charCodes(serial));
  },

  /** Nothing when the request is malformed. */
  fromRequest(payload: Uint8Array): string | undefined {
    const [length] = payload;
    return length && payload.length === length + 1 ? String.fromCharCode(...payload.subarray(1)) : undefined;
  },

  toReply(serial: string): Uint8Array {
    return Uint8Array.of(accepted, 1, serial.length, ...charCodes(serial));
  },

  /** Nothing when the target has none, or answers in another form. */
  fromReply(payload: Uint8Array): string | undefined {
    const [status, version] = payload;
    return status === accepted && version === 1 ? TargetSerialNumber.fromRequest(payload.subarray(2)) : undefined;
  },
};

function charCodes(text: string): number[] {
  return Array.from(text, (char) => char.charCodeAt(0));
}
