export * from './checks';
export * from './client-ids';
export * from './location-scope';
export * from './runtime-key';
export * from './device';
export * from './device-readiness';
