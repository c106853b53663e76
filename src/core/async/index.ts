export * from './epoch';
export * from './exclusive-guard';
export * from './lifetime';
export * from './limiter';
export * from './serial-queue';
export * from './shared-turn';
export * from './single-flight';
export * from './timing';
