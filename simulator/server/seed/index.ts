/*
 * Fills the world in an order that matters: seedGames plays on the devices that seedDevices has
 * stored.
 */
import type { ServerWorld } from '../world';
import { seedAccounts } from './accounts';
import { seedAudit } from './audit';
import { seedDevices } from './devices';
import { seedGames } from './games';
import { seedTargets } from './targets';

export function seedWorld(world: ServerWorld): void {
  seedAccounts(world);
  seedDevices(world);
  seedTargets(world);
  seedGames(world);
  seedAudit(world);
}
