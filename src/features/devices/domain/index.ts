export type { BoardConnection, BoardConnector } from '@/platform/board-connection';
export * from './board-predicates';
export * from './device-filter';
export * from './device-snapshot';
export * from './limits';
export * from './serial';
export * from './source-shot-json';
export * from './source-shots';
