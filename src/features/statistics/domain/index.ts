export * from './calendar';
export * from './game';
export * from './offline-merge';
export * from './offline-source';
export * from './outbox-recovery';
export * from './shot';
export * from './summary';
