/**
 * The bytes between console and shot-counting boards, each message in both directions. docs/board-profile.md tells
 * them to those who make boards.
 */
export * from './board-gatt';
export * from './limits';
export * from './management';
export * from './settings';
export * from './shot-telemetry';
export * from './statistics';
