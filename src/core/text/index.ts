export * from './dates';
export * from './durations';
export * from './lanes';
export * from './names';
export * from './numbers';
export * from './plural';
