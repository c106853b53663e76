export * from './calls';
export * from './envelope';
export * from './failures';
