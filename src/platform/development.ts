import { GattBoardConnector } from './boards/gatt-board-connector';
import type { HttpClient, Platform } from './ports';
import { chosenWorld, NamedAir, SimCentral, simulatedAir, withWeatheredStorage } from './sim';
import { createWebPlatform } from './web';

/**
 * The machine of a page from the development server, whose simulated range answers for servers and boards. With
 * "?radio=browser" the page uses the browser's own Bluetooth.
 */
export function createDevelopmentPlatform(): Platform {
  const world = chosenWorld();
  const origins = { [__API_ORIGIN__]: location.origin, [__UPDATE_ORIGIN__]: location.origin };
  const web = createWebPlatform({ origins });
  const machine = {
    ...web,
    http: world ? inWorld(web.http, world) : web.http,
    links: { open: (url: string) => web.links.open(url.replace(__UPDATE_ORIGIN__, location.origin)) },
  };
  if (new URLSearchParams(location.search).get('radio') === 'browser') return machine;
  const air = simulatedAir(world);
  const radio = new SimCentral(new NamedAir(air));
  return {
    ...withWeatheredStorage(machine, () => air.weather),
    ble: radio,
    boards: new GattBoardConnector(radio, radio.maxLinks),
  };
}

function inWorld(http: HttpClient, world: string): HttpClient {
  return {
    send: (request) => http.send({ ...request, headers: { ...request.headers, 'x-range-world': world } }),
  };
}
