/*
 * Turns the flat list of discovered characteristics into a typed set, or throws when a required
 * one is missing or cannot do what is needed. HubLink asks hasHubService first, since a list
 * without the hub's service calls for a fresh discovery rather than an error about the contract.
 */
import { StateError } from '@/core/errors';
import { hubGatt } from '@/platform/hub-wire';
import type { GattCharacteristic } from '@/platform/ports';

/** What of a hub's characteristics is needed, and what it may have besides. */
export interface HubCharacteristics {
  readonly info: GattCharacteristic;
  readonly command: GattCharacteristic;
  readonly result: GattCharacteristic;
  readonly event: GattCharacteristic;
  /**
   * When it is absent, HubLink reads the info to see whether the hub claims it all the same.
   */
  readonly fastFirmware?: GattCharacteristic;
  /** The hub wants a bonded, encrypted link. */
  readonly pairingStatus?: GattCharacteristic;
  readonly firmwareRevision?: GattCharacteristic;
  readonly hardwareRevision?: GattCharacteristic;
  readonly modelNumber?: GattCharacteristic;
}

export function hasHubService(found: readonly GattCharacteristic[]): boolean {
  return found.some(({ service }) => service === hubGatt.service);
}

export function hubCharacteristics(found: readonly GattCharacteristic[]): HubCharacteristics {
  // Service and UUID must both match; the first match wins.
  const ofService = (service: string) => (uuid: string) =>
    found.find((characteristic) => characteristic.service === service && characteristic.uuid === uuid);
  const ofHub = ofService(hubGatt.service);
  const ofDevice = ofService(hubGatt.deviceInformation);
  const info = ofHub(hubGatt.info);
  const command = ofHub(hubGatt.command);
  const result = ofHub(hubGatt.result);
  const event = ofHub(hubGatt.event);
  if (!info || !command || !result || !event) throw new StateError('Kelo Target GATT contract is incomplete');

  // One kind of write is enough for commands, as writeCommand adapts. Optional characteristics are
  // not checked here, so their users look at `can` themselves.
  const usable =
    info.can.read &&
    (command.can.write || command.can.writeWithoutResponse) &&
    result.can.notify &&
    event.can.notify &&
    event.can.read;
  if (!usable) throw new StateError('Kelo Target GATT properties do not match BLE v1');
  return {
    info,
    command,
    result,
    event,
    fastFirmware: ofHub(hubGatt.fastFirmware),
    pairingStatus: ofHub(hubGatt.pairingStatus),
    firmwareRevision: ofDevice(hubGatt.firmwareRevision),
    hardwareRevision: ofDevice(hubGatt.hardwareRevision),
    modelNumber: ofDevice(hubGatt.modelNumber),
  };
}
