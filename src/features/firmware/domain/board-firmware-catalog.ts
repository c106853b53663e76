import type { FirmwareRelease } from './firmware-release';

/** One type of board with its releases. */
export interface BoardFirmwareType {
  readonly model: string;
  readonly releases: readonly FirmwareRelease[];
}

/** Where board firmware comes from. Failures reach the caller. */
export interface BoardFirmwareCatalog {
  load(): Promise<readonly BoardFirmwareType[]>;
  /** The image as it goes into the board, checked. */
  download(release: FirmwareRelease, progress: (fraction: number) => void): Promise<Uint8Array>;
}
