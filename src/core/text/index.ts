export * from './dates';
export * from './durations';
export * from './names';
export * from './numbers';
export * from './plural';
