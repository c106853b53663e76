/*
 * Answers the requests that steer a simulated world from outside its protocol: reset it, read its
 * state, or force a change such as a confirmed email. Method and name together pick the case, and
 * an unknown pair is refused with 404. Bodies are read through Fields, except that setSwitches
 * gets its body as it came.
 */
import { confirmEmail } from './accounts/accounts';
import { Fields } from './fields';
import { type BusyDays, playBusyDays } from './seed/games';
import { refuse, refuseField } from './server-error';
import { setSwitches } from './switches';
import type { ServerWorld } from './world';

/** What tests and the range floor ask of a world, outside the protocol. */
export function controlAnswer(
  world: ServerWorld,
  method: string,
  name: string,
  body: Readonly<Record<string, unknown>>,
): object {
  switch (`${method} ${name}`) {
    case 'POST reset':
      world.reset();
      return {};
    case 'GET state':
      return worldState(world);
    case 'GET requests':
      return { requests: world.requests };
    case 'GET mail':
      return { mail: world.mail };
    case 'POST confirm':
      confirmEmail(world, new Fields(body).text('email'));
      return {};
    case 'POST equip':
      equipLocation(world, new Fields(body).text('location_id'));
      return {};
    case 'POST busy-days':
      playBusyDays(world, busyDays(new Fields(body)));
      return {};
    case 'POST switches':
      setSwitches(world, body);
      return { switches: world.switches };
    default:
      return refuse(404, 'not_found', `The range has no "${method} ${name}".`);
  }
}

function busyDays(fields: Fields): BusyDays {
  const [from, to] = [fields.instant('from'), fields.instant('to')];
  return { locationId: fields.text('location_id'), from, to, gamesPerDay: fields.int('games_per_day', { min: 1 }) };
}

/** All eight simulated boards belong to the location, each on a lane of its own. */
function equipLocation(world: ServerWorld, locationId: string): void {
  const { organizationId } = world.locations.get(locationId) ?? refuseField('location_id');
  for (const device of world.devices.values()) {
    // The lane is the last digit of the serial number, so PLX-0004 goes to lane 4. A serial of
    // another shape, such as PLX-0099, is skipped.
    const lane = /^PLX-000(\d)$/.exec(device.serialNumber)?.[1];
    if (!lane) continue;
    const place = { organizationId, locationId, laneNumber: Number(lane) };
    // The version rises as in an ordinary rebinding, so a client that still names the old one is
    // refused, but no ownership event is written.
    Object.assign(device, place, { bindingState: 'bound', bindingVersion: device.bindingVersion + 1 });
  }
}

/**
 * Matched against the world's own property names, so a table renamed there but not here would
 * appear in the state.
 */
const INTERNAL: ReadonlySet<string> = new Set([
  'remembered',
  'requests',
  'endedSessions',
  'spentRefreshTokens',
  'shotsByEvent',
  'shotsByIndex',
  'deliveredEntries',
]);

/** Every table as a list of its rows. */
function worldState(world: ServerWorld): object {
  const tables = Object.entries(world).filter(([name]) => !INTERNAL.has(name));
  // The replacer runs at every depth: Maps and Sets become lists of their values, and password
  // hashes are dropped however deep they sit.
  return JSON.parse(
    JSON.stringify({ ...Object.fromEntries(tables), now: world.now() }, (key, value) => {
      if (key === 'passwordHash') return undefined;
      return value instanceof Map || value instanceof Set ? [...value.values()] : value;
    }),
  );
}
