import { RADIO_PATH } from './radio-protocol';
import { SimCentral } from './sim-central';
import { SocketAir } from './socket-air';

export { SimCentral } from './sim-central';
export { chosenWorld } from './world';

/** The radio of a page whose range lives in the development server. It serves as `ble` and as `boards`. */
export function simulatedRadio(world?: string): SimCentral {
  const url = new URL(RADIO_PATH, location.href.replace(/^http/, 'ws'));
  if (world) url.searchParams.set('world', world);
  return new SimCentral(new SocketAir(() => new WebSocket(url)));
}
