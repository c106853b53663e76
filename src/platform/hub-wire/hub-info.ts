import { ByteWriter, utf8 } from '@/core/bytes';
import { FormatError } from '@/core/errors';

/** What a hub says about itself before any session. */
export interface TargetHubInfo {
  readonly bridgeVersion: number;
  readonly protocolVersion: number;
  readonly protocolRevision: number;
  readonly buildNumber: number;
  /** Changes with every start of the hub. */
  readonly bootId: number;
  readonly capabilities: number;
}

const magic = 'Ulk1';
export const hubInfoLength = 20;

export const TargetHubInfo = {
  encode(info: TargetHubInfo): Uint8Array {
    return new ByteWriter()
      .bytes(utf8(magic))
      .u8(info.bridgeVersion)
      .u8(info.protocolVersion)
      .u8(info.protocolRevision)
      .u8(0)
      .u16(info.buildNumber)
      .u16(0)
      .u32(info.bootId)
      .u32(info.capabilities)
      .done();
  },

  decode(value: Uint8Array): TargetHubInfo {
    if (value.length !== hubInfoLength || String.fromCharCode(...value.subarray(0, 4)) !== magic) {
      throw new FormatError('Invalid Ulk Target Hub INFO');
    }
    const view = new DataView(value.buffer, value.byteOffset, value.length);
    const info = {
      bridgeVersion: view.getUint8(4),
      protocolVersion: view.getUint8(5),
      protocolRevision: view.getUint8(6),
      buildNumber: view.getUint16(8, true),
      bootId: view.getUint32(12, true),
      capabilities: view.getUint32(16, true),
    };
    const supported =
      info.bridgeVersion === 1 && info.protocolVersion === 1 && info.protocolRevision >= 10 && info.buildNumber >= 12;
    if (!supported) throw new FormatError('Unsupported Target Hub INFO version');
    return info;
  },
};

/** Eight upper-case digits, as screens and records show a hub's boot id. */
export function bootIdHex(bootId: number): string {
  return bootId.toString(16).toUpperCase().padStart(8, '0');
}
