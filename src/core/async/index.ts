export * from './epoch';
export * from './limiter';
export * from './serial-queue';
export * from './single-flight';
export * from './timing';
export * from './exclusive-guard';
