import { StateError } from '@/core/errors';
import type { BoardConnection, BoardConnector } from '@/platform/board-connection';
import type { BleCentral } from '@/platform/ports';
import { onBoard } from './board-errors';
import { answerMs, BoardServices } from './board-services';
import { GattBoard } from './gatt-board';
import { Patience } from './patience';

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

  connect(...wish: Parameters<BoardConnector['connect']>): Promise<BoardConnection> {
    return onBoard(this.open(...wish));
  }

  private async open(
    ...[id, timeoutMs, isUrgent, greeting]: Parameters<BoardConnector['connect']>
  ): Promise<BoardConnection> {
    const device = this.ble.device(id);
    await device.connect(timeoutMs, isUrgent);
    try {
      greeting?.linked();
      const patience = new Patience();
      const services = new BoardServices(await patience.measure(device.discover(timeoutMs)));
      const board = new GattBoard(device, services, patience);
      if (patience.isSlow) await greeting?.firstWhenSlow(board);
      // A machine that does not let it be chosen has agreed on one by itself.
      await device.requestMtu(wantedMtu, answerMs).catch(() => undefined);
      // Nobody would ever hear of its end.
      if (!device.connected) throw new StateError('The link to the device is lost.');
      return board;
    } catch (error) {
      await device.disconnect(answerMs).catch(() => undefined);
      throw error;
    }
  }
}
