type DeviceFilter = { services: readonly string[] } | { namePrefix: string } | { name: string };

/** What this console uses of a browser's Bluetooth. TypeScript does not declare it. */
export interface BrowserBluetooth extends EventTarget {
  getAvailability(): Promise<boolean>;
  /** Only from a tap. */
  requestDevice(options: {
    filters: readonly DeviceFilter[];
    /** Older browsers show these, too. */
    exclusionFilters?: readonly DeviceFilter[];
    optionalServices: readonly string[];
  }): Promise<BrowserDevice>;
  /** Not every browser remembers what was chosen earlier. */
  getDevices?(): Promise<readonly BrowserDevice[]>;
}

export interface BrowserDevice extends EventTarget {
  readonly id: string;
  readonly name?: string;
  readonly gatt: BrowserGatt;
  /** Where it is missing nobody knows whether the device is there. */
  watchAdvertisements?(options: { readonly signal: AbortSignal }): Promise<unknown>;
}

export interface BrowserAdvertisement extends Event {
  readonly name?: string;
  readonly rssi?: number;
}

interface BrowserGatt {
  readonly connected: boolean;
  connect(): Promise<unknown>;
  /** Also ends a connect that still waits. */
  disconnect(): void;
  getPrimaryServices(): Promise<readonly BrowserService[]>;
}

interface BrowserService {
  readonly uuid: string;
  getCharacteristics(): Promise<readonly BrowserCharacteristic[]>;
}

export interface BrowserCharacteristic extends EventTarget {
  readonly uuid: string;
  readonly value?: DataView;
  readonly properties: {
    readonly read: boolean;
    readonly write: boolean;
    readonly writeWithoutResponse: boolean;
    readonly notify: boolean;
  };
  readValue(): Promise<DataView>;
  writeValueWithResponse(value: Uint8Array): Promise<void>;
  writeValueWithoutResponse(value: Uint8Array): Promise<void>;
  startNotifications(): Promise<unknown>;
  stopNotifications(): Promise<unknown>;
}

export function browserBluetooth(): BrowserBluetooth | undefined {
  return (navigator as { readonly bluetooth?: BrowserBluetooth }).bluetooth;
}

export function isNamed(error: unknown, name: string): boolean {
  return error instanceof DOMException && error.name === name;
}
