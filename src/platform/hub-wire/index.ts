/**
 * The messages between console, target hub and targets, each in both directions: the console and whatever stands in
 * the hub's place use the same ones. All fields are little-endian; a decoder gives a whole record or a FormatError.
 */
export * from './envelope';
export * from './envelope-reassembler';
export * from './firmware-part';
export * from './fleet/demo';
export * from './fleet/fleet-result';
export * from './fleet/hub-firmware';
export * from './fleet/hub-fleet-info';
export * from './fleet/inventory';
export * from './fleet/journal';
export * from './fleet/scan';
export * from './fleet/switches';
export * from './fleet/time-sync';
export * from './hello';
export * from './hub-event';
export * from './hub-gatt';
export * from './hub-info';
export * from './raw-request';
export * from './raw-result';
export * from './target/address';
export * from './target/bootloader';
export * from './target/commands';
export * from './target/configuration';
export * from './target/hall';
export * from './target/info';
export * from './target/lighting';
export * from './target/location';
export * from './target/motor-speed';
export * from './target/serial-number';
export * from './target/small-requests';
export * from './target/statistics';
export * from './target/status';
export * from './target-frame';
