export * from './board-firmware-catalog';
export * from './board-image';
export * from './firmware-release';
export * from './release-choice';
