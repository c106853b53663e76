export * from './broadcast';
export * from './change-notifier';
export * from './pace';
export * from './use-notifier';
