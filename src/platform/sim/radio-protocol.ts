import { base64url, bytesOfBase64url } from '@/core/bytes';
import type { BleAdvertisement, BleId } from '@/platform/ports';
import type { AirEvent, AirRequest } from './radio-air';
import type { Weather } from './weather';

// The simulated radio between the page and the development server: JSON texts over a WebSocket.

export const RADIO_PATH = '/__range/radio';

/** The page numbers its calls. */
export type RadioRequest =
  | { readonly do: 'scan'; readonly on: boolean }
  | { readonly do: 'ask'; readonly call: number; readonly device: BleId; readonly request: AirRequest };

/** The device refused, or there is no link to it. */
type RadioFailure = 'refused' | 'noLink';

export type RadioMessage =
  | { readonly is: 'weather'; readonly value: Weather }
  | { readonly is: 'advertisement'; readonly value: BleAdvertisement }
  | { readonly is: 'answer'; readonly call: number; readonly value?: unknown }
  | { readonly is: 'failure'; readonly call: number; readonly kind: RadioFailure; readonly message: string }
  | { readonly is: 'event'; readonly device: BleId; readonly event: AirEvent };

export function encodeRadio(message: RadioRequest | RadioMessage): string {
  return JSON.stringify(message, (_key, value) => (value instanceof Uint8Array ? { $bytes: base64url(value) } : value));
}

export function decodeRadio<T extends RadioRequest | RadioMessage>(text: string): T {
  return JSON.parse(text, (_key, value) =>
    typeof value?.$bytes === 'string' ? bytesOfBase64url(value.$bytes) : value,
  );
}
