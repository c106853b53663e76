import type { BoardConnection, BoardConnector } from '@/platform/board-connection';
import type { BleCentral, BleId } from '@/platform/ports';
import { onBoard } from './board-errors';
import { answerMs, BoardServices } from './board-services';
import { GattBoard } from './gatt-board';

/** Statistics are the longest report. */
const wantedMtu = 185;

/** Connects boards over the same radio as the target hub. */
export class GattBoardConnector implements BoardConnector {
  readonly maxConnections: number;
  private readonly ble: BleCentral;

  constructor(ble: BleCentral, maxConnections: number) {
    this.ble = ble;
    this.maxConnections = maxConnections;
  }

  connect(id: BleId, timeoutMs: number, isUrgent?: boolean): Promise<BoardConnection> {
    return onBoard(this.open(id, timeoutMs, isUrgent));
  }

  private async open(id: BleId, timeoutMs: number, isUrgent?: boolean): Promise<BoardConnection> {
    const device = this.ble.device(id);
    await device.connect(timeoutMs, isUrgent);
    try {
      const services = new BoardServices(await device.discover(timeoutMs));
      // A machine that does not let it be chosen has agreed on one by itself.
      await device.requestMtu(wantedMtu, answerMs).catch(() => undefined);
      const board = new GattBoard(device, services);
      await board.open();
      return board;
    } catch (error) {
      await device.disconnect(answerMs).catch(() => undefined);
      throw error;
    }
  }
}
