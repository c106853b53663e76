import type { BleAdvertisement, BleBondState, BleId, GattCharacteristic, Unsubscribe } from '@/platform/ports';
import type { Weather } from './weather';

/** What the radio hears of the simulated range: its devices themselves in Node, a socket to them in the browser. */
export interface RadioAir {
  readonly weather: Weather;
  /** Reports every device again and again until it is unsubscribed. */
  scan(listener: (advertisement: BleAdvertisement) => void): Unsubscribe;
  /** The way to one device. Nothing is sent before it is asked. */
  device(id: BleId, hear: (event: AirEvent) => void): AirDevice;
}

export interface AirCharacteristic extends Pick<GattCharacteristic, 'service' | 'uuid' | 'can'> {
  /** By it the tablet asks for the characteristic. */
  readonly handle: string;
}

/** What the tablet can ask of a device, or of its own memory of that device, with the answers. */
export interface AirAnswers {
  connect: { readonly name: string; readonly mtu: number };
  disconnect: undefined;
  discover: readonly AirCharacteristic[];
  clearCache: undefined;
  /** Answers what both sides can. */
  requestMtu: number;
  readRssi: number;
  bondState: BleBondState;
  createBond: undefined;
  removeBond: undefined;
  read: Uint8Array;
  write: undefined;
  notify: undefined;
}

export type AirRequest =
  | { readonly do: Exclude<keyof AirAnswers, 'requestMtu' | 'read' | 'write' | 'notify'> }
  | { readonly do: 'requestMtu'; readonly mtu: number }
  | { readonly do: 'read'; readonly handle: string }
  | { readonly do: 'write'; readonly handle: string; readonly value: Uint8Array; readonly answered: boolean }
  | { readonly do: 'notify'; readonly handle: string; readonly on: boolean };

export type AirEvent =
  { readonly is: 'report'; readonly handle: string; readonly value: Uint8Array } | { readonly is: 'closed' };

/**
 * A connect waits for the device until it is answered or a disconnect calls it off. Every answer and event comes in a
 * turn of its own, so whoever waits for an answer has dealt with it before the next event.
 */
export interface AirDevice {
  ask<R extends AirRequest>(request: R): Promise<AirAnswers[R['do']]>;
}
