interface Characteristic extends EventTarget {
  readonly value?: DataView;
  readValue(): Promise<DataView>;
  startNotifications(): Promise<Characteristic>;
}

interface GattServer {
  readonly connected: boolean;
  readonly device: { readonly id: string };
  connect(): Promise<GattServer>;
  disconnect(): void;
}

/** What a page's Bluetooth lacks when its devices are emulated. Runs in the page, so it sees nothing else of this file. */
export function completeEmulation(): void {
  const page = globalThis as unknown as {
    BluetoothRemoteGATTCharacteristic: { prototype: Characteristic };
    BluetoothRemoteGATTServer: { prototype: GattServer };
    radioCalls(deviceId: string): Promise<void>;
    radioHangsUp(deviceId: string): Promise<void>;
  };

  // Such a device cannot notify. A value that was read comes as an event, too, which is all that a listener sees: a read
  // that the device holds until it has something to say stands in. A hub that has told nothing yet answers a read with
  // nothing; no device notifies that.
  const { prototype: characteristic } = page.BluetoothRemoteGATTCharacteristic;
  const { startNotifications, readValue } = characteristic;
  const heard = new WeakMap<object, EventListener>();
  characteristic.addEventListener = function (this: Characteristic, type: string, listener: EventListener) {
    const hear = (event: Event) => void (this.value?.byteLength !== 0 && listener(event));
    heard.set(listener, hear);
    EventTarget.prototype.addEventListener.call(this, type, hear);
  };
  characteristic.removeEventListener = function (this: Characteristic, type: string, listener: EventListener) {
    EventTarget.prototype.removeEventListener.call(this, type, heard.get(listener) ?? listener);
  };
  characteristic.startNotifications = async function (this: Characteristic) {
    await startNotifications.call(this);
    const listen = async () => {
      for (;;) await readValue.call(this);
    };
    listen().catch(() => undefined);
    return this;
  };

  // Nor does it learn that the page has given up its link, and no other one would ever be opened.
  const { prototype: server } = page.BluetoothRemoteGATTServer;
  const { connect, disconnect } = server;
  let hungUp: Promise<void> = Promise.resolve();
  server.connect = async function (this: GattServer) {
    await hungUp;
    await page.radioCalls(this.device.id);
    return connect.call(this);
  };
  server.disconnect = function (this: GattServer) {
    disconnect.call(this);
    hungUp = page.radioHangsUp(this.device.id);
  };
}
