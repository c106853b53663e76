/**
 * Everything the console needs of the machine it runs on, one narrow interface for each facility.
 * Listeners are called at once and in order; nothing is delivered at the subscription itself.
 */

import type { Watchable } from '@/core/state';
import type { BoardConnector } from './board-connection';

export type Unsubscribe = () => void;

export interface Platform {
  readonly http: HttpClient;
  readonly clock: Clock;
  readonly secure: SecureValueStore;
  readonly openPreferences: OpenPreferences;
  readonly sqlite: SqliteFactory;
  readonly network: NetworkMonitor;
  readonly lifecycle: AppLifecycle;
  readonly permissions: Permissions;
  readonly ble: BleCentral;
  readonly boards: BoardConnector;
  readonly audio: AudioOutput;
  readonly microphone: PcmInput;
  readonly qr: QrCamera;
  readonly files: FilePicker;
  readonly links: LinkOpener;
  readonly info: AppInfo;
  readonly ownFiles: OwnFiles;
}

// --- HTTP

export interface HttpRequest {
  readonly method: 'GET' | 'POST' | 'PATCH';
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: Uint8Array;
  /** For connecting, the head and the whole body together. */
  readonly timeoutMs: number;
  /** Exactly so many bytes still pass. */
  readonly maxBytes: number;
  /** `declared` is the length of the whole body, where the server tells it. */
  readonly onProgress?: (received: number, declared?: number) => void;
}

export interface HttpAnswer {
  readonly status: number;
  /** Names in lower case, values joined by ", ". */
  readonly headers: ReadonlyMap<string, string>;
  readonly body: Uint8Array;
}

/** Never follows a redirect. Fails with an HttpError. */
export interface HttpClient {
  send(request: HttpRequest): Promise<HttpAnswer>;
}

export type HttpErrorKind = 'timeout' | 'tooLarge' | 'network';

/** `network` means that no answer arrived. */
export class HttpError extends Error {
  override readonly name = 'HttpError';
  readonly kind: HttpErrorKind;
  readonly status?: number;

  constructor(kind: HttpErrorKind, message: string, status?: number) {
    super(message);
    this.kind = kind;
    this.status = status;
  }
}

// --- Clocks

/** Integer microseconds. The monotonic clock never steps back and counts the time the device sleeps. */
export interface Clock {
  wallUs(): number;
  monotonicUs(): number;
  /** Of `monotonicUs`: where the device cannot tell its sleep from a wall clock that was set forward. */
  assumedSleepUs(): number;
}

// --- Stores

/** Encrypted at rest. A store that cannot be decrypted is emptied; every other failure reaches the caller. */
export interface SecureValueStore {
  read(key: string): Promise<string | undefined>;
  write(key: string, value: string): Promise<void>;
  /** An absent key is fine. */
  delete(key: string): Promise<void>;
  readAll(): Promise<Map<string, string>>;
}

export class PreferencesUnavailableError extends Error {
  override readonly name = 'PreferencesUnavailableError';
}

/** Rejects with a PreferencesUnavailableError. Every call gives the same store. */
export type OpenPreferences = () => Promise<Preferences>;

/** Operations take effect in the order of the calls. */
export interface Preferences {
  get(key: string): Promise<unknown>;
  /** True: the value is on disk. False: it was refused. */
  set(key: string, value: string | boolean): Promise<boolean>;
  remove(key: string): Promise<void>;
}

export type SqlValue = string | number | bigint | Uint8Array | null;
export type SqlRow = Record<string, SqlValue>;

export interface SqlExecutor {
  all(sql: string, args?: readonly SqlValue[]): Promise<SqlRow[]>;
  run(sql: string, args?: readonly SqlValue[]): Promise<{ changes: number }>;
}

/** A statement is on disk when its promise resolves. Calls run one at a time in the order they were made. */
export interface SqlDatabase extends SqlExecutor {
  /** Rolls back when `body` fails. Inside `body` only `tx` may be used: the database itself waits for the end. */
  transaction<T>(body: (tx: SqlExecutor) => Promise<T>): Promise<T>;
  close(): Promise<void>;
}

export interface SqlSchema {
  readonly version: number;
  migrate(tx: SqlExecutor, from: number): Promise<void>;
}

export interface SqliteFactory {
  exists(file: string): Promise<boolean>;
  open(file: string, schema?: SqlSchema): Promise<SqlDatabase>;
  delete(file: string): Promise<void>;
}

// --- Application

/** Interfaces that are up, "none" among them when there is none. */
export interface NetworkMonitor {
  onChange(next: (interfaces: readonly string[]) => void, failed: (error: unknown) => void): Unsubscribe;
}

export interface AppLifecycle {
  readonly resumed: boolean;
  onResumed(listener: (resumed: boolean) => void): Unsubscribe;
  /** The newest handler is asked first; true means handled. */
  onBack(handler: () => boolean): Unsubscribe;
}

export type PermissionStatus = 'granted' | 'denied' | 'permanentlyDenied' | 'restricted';

export interface Permissions {
  /** Never shows a dialog. */
  microphoneStatus(): Promise<PermissionStatus>;
  requestMicrophone(): Promise<PermissionStatus>;
  openAppSettings(): Promise<boolean>;
}

// --- Bluetooth LE

export type BleAdapter = 'unsupported' | 'unauthorized' | 'locationOff' | 'off' | 'on';

/** What this machine calls a device of its radio: another one calls it otherwise, and the server does not know it. */
export type BleId = string & { readonly bleId: unique symbol };

/** For one that comes from the machine or from storage. */
export function bleId(id: string): BleId {
  return id as BleId;
}

export interface BleAdvertisement {
  readonly id: BleId;
  /** The advertised name first, then the one the phone remembers. */
  readonly names: readonly string[];
  readonly services: readonly string[];
  /** Absent where the machine does not tell. */
  readonly rssi?: number;
  readonly connectable: boolean;
  /** The machine cannot tell whether the device is there. */
  readonly isAssumed?: boolean;
}

export interface BleCentral {
  readonly adapter: BleAdapter;
  onAdapter(listener: (adapter: BleAdapter) => void): Unsubscribe;
  /** The outcome shows in `adapter`. */
  requestAccess(): Promise<void>;
  /** False: the machine finds only devices that a person has chosen. */
  readonly searches: boolean;
  /** It can tell whether a known device is there. */
  readonly hears: boolean;
  /** Only from a tap: lets the person choose a device where the machine does not search by itself. Nothing: none was. */
  chooseDevice(kind: 'board' | 'targetHub'): Promise<BleId | undefined>;
  /** Somebody has chosen such a device, and the machine still knows it. */
  hasChosen(kind: 'board' | 'targetHub'): boolean;
  /** One scan for all users; repeating the call never restarts it. */
  startScan(): Promise<void>;
  stopScan(): Promise<void>;
  onAdvertisement(listener: (advertisement: BleAdvertisement) => void): Unsubscribe;
  /** No radio work; one object for each id. */
  device(id: BleId): BleDevice;
  /** Without a service: links of this application; with one: of the whole phone. */
  connected(service?: string): Promise<BleDevice[]>;
}

export type BleBondState = 'none' | 'bonding' | 'bonded';

/**
 * Reports and answers of one device arrive in the order in which it sent them. Operations run one at a time for each
 * device. One that is not answered in time is a TimeoutError and ends the link, since nothing else would pass over it.
 * Without a link, or when it is lost meanwhile, it is a StateError; what the device itself refuses is a GattError.
 */
export interface BleDevice {
  readonly id: BleId;
  readonly name: string;
  readonly connected: boolean;
  readonly mtu: number;
  /** Null: not known. */
  readonly services: readonly string[] | null;
  /** One at a time for the whole radio. An urgent one comes first; whoever does not answer soon makes room for the next. */
  connect(timeoutMs: number, isUrgent?: boolean): Promise<void>;
  disconnect(timeoutMs: number): Promise<void>;
  /** Once for each link. */
  onDisconnected(listener: () => void): Unsubscribe;
  discover(timeoutMs: number): Promise<GattCharacteristic[]>;
  clearCache(): Promise<void>;
  requestMtu(mtu: number, timeoutMs: number): Promise<void>;
  readRssi(timeoutMs: number): Promise<number>;
  bondState(): Promise<BleBondState>;
  createBond(): Promise<void>;
  removeBond(): Promise<void>;
}

export class GattError extends Error {
  override readonly name = 'GattError';
}

/** Of one link; on a later one it has to be discovered again. */
export interface GattCharacteristic {
  /** 128 bits, lower case. */
  readonly service: string;
  readonly uuid: string;
  readonly can: {
    readonly read: boolean;
    readonly write: boolean;
    readonly writeWithoutResponse: boolean;
    readonly notify: boolean;
  };
  read(timeoutMs: number): Promise<Uint8Array>;
  write(value: Uint8Array, withResponse: boolean, timeoutMs: number): Promise<void>;
  notify(value: (value: Uint8Array) => void, failed: (error: unknown) => void, timeoutMs: number): Promise<Unsubscribe>;
}

// --- Sound, camera, files, links

export interface AudioOutput {
  /** From the start of a sound until it is heard; a wireless loudspeaker takes its time. */
  readonly delayMs: number;
  voice(): AudioVoice;
  setMode(mode: 'normal' | 'capture'): Promise<void>;
}

export interface AudioVoice {
  load(asset: string): Promise<void>;
  stop(): Promise<void>;
  /** Resolves when the sound begins, not when it ends. */
  restart(): Promise<void>;
  dispose(): Promise<void>;
}

/** Signed 16-bit little-endian samples, 48 kHz, mono, as the microphone hears them. */
export interface PcmInput {
  readonly supported: boolean;
  start(on: { data(bytes: Uint8Array): void; error(error: unknown): void; end(): void }): Promise<void>;
  stop(): Promise<void>;
}

export interface QrCamera {
  /** Reads codes only in the centred window of `windowPx`. */
  open(
    view: HTMLVideoElement,
    windowPx: number,
    found: (codes: readonly (string | null)[]) => void,
  ): Promise<{ close(): void }>;
}

export interface FilePicker {
  /** Null: cancelled. */
  pick(extension: 'bin' | 'fwpkg'): Promise<Uint8Array | null>;
}

export interface LinkOpener {
  open(url: string): Promise<boolean>;
}

export interface AppInfo {
  package(): Promise<{ readonly version: string; readonly build: string }>;
  device(): Promise<{ readonly manufacturer: string; readonly model: string; readonly androidApi?: number }>;
}

export type OwnFilesState = 'kept' | 'loading' | 'incomplete';

/** The console's own files: it starts without the internet only when all of them are kept here. */
export interface OwnFiles extends Watchable {
  readonly state: OwnFilesState;
}
