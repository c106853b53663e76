export * from './checks';
export * from './client-ids';
export * from './location-scope';
export * from './runtime-key';
