export * from './bootstrap';
export * from './local-game';
export * from './scope';
