import type { ServerWorld } from '../world';
import { seedAccounts } from './accounts';
import { seedDevices } from './devices';

export function seedWorld(world: ServerWorld): void {
  seedAccounts(world);
  seedDevices(world);
}
