/*
 * Serves a hub's characteristics from memory, so a test can connect to them with no hub logic
 * running. The constructor builds a standard table for the hub service and passes it through the
 * caller's `table`, which may add, drop or replace entries. Bytes written to an entry built there
 * end up in `written`. The functions after the class make extra entries for such a table.
 */
import { Peripheral, type ServedCharacteristic } from '@sim/radio/peripheral';
import { utf8 } from '@/core/bytes';
import { hubGatt, TargetHubInfo } from '@/platform/hub-wire';
import { bleId } from '@/platform/ports';

/**
 * Denies each ability, so an entry spreads it first and names only what it allows.
 */
const nothing = { read: false, write: false, writeWithoutResponse: false, notify: false };

export interface HubMake {
  readonly id: string;
  readonly name?: string;
  /** Capabilities that the hub claims; its characteristics are the test's. */
  readonly capabilities?: number;
  /** By default a hub without pairing and without the fast channel. */
  table?: (hub: HubPeripheral, served: readonly ServedCharacteristic[]) => readonly ServedCharacteristic[];
}

/** A hub's radio without a hub behind it: it can be found, connected and heard, and it keeps what is written. */
export class HubPeripheral extends Peripheral {
  /**
   * One entry per write, in order of arrival, whichever characteristic of the standard table took
   * it.
   */
  readonly written: Uint8Array[] = [];

  constructor({ id, name = 'Kelo Target 7', capabilities = 0x1f, table = (_, served) => served }: HubMake) {
    const hub = (uuid: string, can: Partial<typeof nothing>, read = new Uint8Array()): ServedCharacteristic => ({
      service: hubGatt.service,
      uuid,
      can: { ...nothing, ...can },
      read: () => read,
      // An arrow function may be made before `super` runs, but `this` exists only once `super` has
      // returned, so no write may come before that.
      write: (value) => this.written.push(value),
    });
    const info = {
      bridgeVersion: 1,
      protocolVersion: 1,
      protocolRevision: 10,
      buildNumber: 12,
      bootId: 7,
      capabilities,
    };
    const served = [
      hub(hubGatt.info, { read: true }, TargetHubInfo.encode(info).slice()),
      hub(hubGatt.command, { write: true }),
      hub(hubGatt.result, { notify: true }),
      hub(hubGatt.event, { notify: true, read: true }, Uint8Array.of(1, 2)),
    ];
    super({
      id: bleId(id),
      isRunning: () => true,
      name: () => name,
      advertises: [],
      // Runs `table` again at each call, so a `table` that reads outside state can change what is
      // served.
      table: () => table(this, served),
    });
  }
}

export function fastChannel(): ServedCharacteristic {
  return {
    service: hubGatt.service,
    uuid: hubGatt.fastFirmware,
    can: { ...nothing, writeWithoutResponse: true },
    // Takes the bytes and drops them: they do not show up in `written`.
    write: () => undefined,
  };
}

export function pairingStatus(hub: Peripheral): ServedCharacteristic {
  return {
    service: hubGatt.service,
    uuid: hubGatt.pairingStatus,
    can: { ...nothing, read: true },
    // Asks the hub at each read, so a status that changes after the table was built is still seen.
    read: () => hub.pairingStatus,
  };
}

export function deviceText(uuid: string, text: string): ServedCharacteristic {
  return { service: hubGatt.deviceInformation, uuid, can: { ...nothing, read: true }, read: () => utf8(text) };
}
