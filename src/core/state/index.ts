export * from './broadcast';
export * from './change-notifier';
export * from './use-notifier';
