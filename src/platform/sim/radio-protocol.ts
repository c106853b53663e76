import { base64url, bytesOfBase64url } from '@/core/bytes';
import type { BoardConnection, BoardLinkErrorKind, PairingAccess, ShotBuffer } from '@/platform/board-connection';
import type { BleAdvertisement } from '@/platform/ports';
import type { AirEvent, AirRequest } from './radio-air';

// The simulated radio between the page and the development server: JSON texts over a WebSocket.

export const RADIO_PATH = '/__range/radio';

/** Operations that the page calls by name, for each part of a connection. */
export const linkCalls = {
  board: [
    'close',
    'readIdentity',
    'readBattery',
    'readRssi',
    'readLimits',
    'writeLimits',
    'writeInitialShots',
    'readStatistics',
    'readAutoOff',
    'writeAutoOff',
    'readName',
    'writeName',
    'activateFirmware',
  ],
  pairing: ['bondState', 'createBond', 'removeBond', 'readStatus', 'triggerSecurity'],
  shots: ['status', 'openSession', 'read'],
} as const satisfies {
  board: readonly (keyof BoardConnection)[];
  pairing: readonly (keyof PairingAccess)[];
  shots: readonly (keyof ShotBuffer)[];
};

export type LinkPart = keyof typeof linkCalls;

/** The page numbers its calls and links. */
export type RadioRequest =
  | { readonly do: 'scan'; readonly on: boolean }
  | { readonly do: 'connect'; readonly call: number; readonly link: number; readonly id: string; readonly ms: number }
  | { readonly do: 'upload'; readonly call: number; readonly link: number; readonly image: Uint8Array }
  | {
      readonly do: 'call';
      readonly call: number;
      readonly link: number;
      readonly part: LinkPart;
      readonly name: string;
      readonly args: readonly unknown[];
    }
  | { readonly do: 'ask'; readonly call: number; readonly device: string; readonly request: AirRequest };

/** Of a device that speaks GATT: it refused, or there is no link to it. */
export type RadioFailureKind = BoardLinkErrorKind | 'refused' | 'noLink';

export type RadioMessage =
  | { readonly is: 'advertisement'; readonly value: BleAdvertisement }
  | { readonly is: 'answer'; readonly call: number; readonly value?: unknown }
  | { readonly is: 'failure'; readonly call: number; readonly kind: RadioFailureKind; readonly message: string }
  | { readonly is: 'heard'; readonly device: string; readonly event: AirEvent }
  | { readonly is: 'event'; readonly link: number; readonly event: LinkEvent; readonly value?: unknown };

export type LinkEvent = 'limits' | 'statistics' | 'battery' | 'progress' | 'closed';

/** What is known of a board once it is connected. */
export interface LinkFacts extends Pick<BoardConnection, 'limitsAccess' | 'nameAccess'> {
  readonly pairing: boolean;
  readonly shots: boolean;
}

export function encodeRadio(message: RadioRequest | RadioMessage): string {
  return JSON.stringify(message, (_key, value) => {
    if (typeof value === 'bigint') return { $integer: value.toString() };
    return value instanceof Uint8Array ? { $bytes: base64url(value) } : value;
  });
}

export function decodeRadio<T extends RadioRequest | RadioMessage>(text: string): T {
  return JSON.parse(text, (_key, value) => {
    if (typeof value?.$integer === 'string') return BigInt(value.$integer);
    return typeof value?.$bytes === 'string' ? bytesOfBase64url(value.$bytes) : value;
  });
}
