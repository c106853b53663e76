import type { ServerWorld } from '../world';

export function seedDevices(_world: ServerWorld): void {}
