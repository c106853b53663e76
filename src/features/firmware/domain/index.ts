export * from './board-firmware-catalog';
export * from './firmware-release';
