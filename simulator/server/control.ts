import { confirmEmail } from './accounts';
import { Fields } from './fields';
import { refuse } from './server-error';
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
    case 'POST switches':
      setSwitches(world, body);
      return { switches: world.switches };
    default:
      return refuse(404, 'not_found', `The range has no "${method} ${name}".`);
  }
}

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
  return JSON.parse(
    JSON.stringify({ ...Object.fromEntries(tables), now: world.now() }, (key, value) => {
      if (key === 'passwordHash') return undefined;
      return value instanceof Map || value instanceof Set ? [...value.values()] : value;
    }),
  );
}
