export * from './checks';
export * from './record';
