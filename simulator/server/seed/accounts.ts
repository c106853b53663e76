import type { ServerWorld } from '../world';

export function seedAccounts(_world: ServerWorld): void {}
