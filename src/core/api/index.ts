export * from './calls';
export * from './client';
export * from './envelope';
export * from './failures';
