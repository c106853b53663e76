export * from './hardware-id';
export * from './target-models';
