import { RADIO_PATH } from './radio-protocol';
import { SocketAir } from './socket-air';

export { NamedAir } from './named-air';
export { SimCentral } from './sim-central';
export { withWeatheredStorage } from './weathered-storage';
export { chosenWorld } from './world';

/** The way from a page to its range, which lives in the development server. */
export function simulatedAir(world?: string): SocketAir {
  const url = new URL(RADIO_PATH, location.href.replace(/^http/, 'ws'));
  if (world) url.searchParams.set('world', world);
  return new SocketAir(() => new WebSocket(url));
}
