import type { BoardConnector } from '@/platform/board-connection';
import type { BleCentral } from '@/platform/ports';

/** The way to speak with boards comes with the first of them: the sign-in needs none. */
export function boardsOnDemand(ble: BleCentral, maxConnections: number): BoardConnector {
  return {
    maxConnections,
    connect: async (...wish) => {
      const { GattBoardConnector } = await import('./gatt-board-connector');
      return new GattBoardConnector(ble, maxConnections).connect(...wish);
    },
  };
}
