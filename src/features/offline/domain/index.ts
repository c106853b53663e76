export * from './bootstrap';
export * from './game-transitions';
export * from './grant-verifier';
export * from './local-game';
export * from './new-game';
export * from './offline-start';
export * from './scope';
export * from './server-detail';
