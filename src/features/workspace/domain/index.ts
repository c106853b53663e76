export * from './location';
export * from './member';
export * from './organization';
