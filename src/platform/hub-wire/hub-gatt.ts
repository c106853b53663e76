const hubUuid = (number: string) => `8f4e18${number}-9d52-4f5b-8f5d-1e8a3c5b7a01`;
const standardUuid = (number: string) => `0000${number}-0000-1000-8000-00805f9b34fb`;

/** Services and characteristics of a target hub. */
export const hubGatt = {
  service: hubUuid('01'),
  /** Read it to secure the link, too. */
  info: hubUuid('02'),
  command: hubUuid('03'),
  result: hubUuid('04'),
  /** A read gives the last event. */
  event: hubUuid('05'),
  fastFirmware: hubUuid('06'),
  /** There only when the hub wants a bonded, encrypted link. */
  pairingStatus: hubUuid('07'),
  deviceInformation: standardUuid('180a'),
  firmwareRevision: standardUuid('2a26'),
  hardwareRevision: standardUuid('2a27'),
  modelNumber: standardUuid('2a24'),
} as const;
