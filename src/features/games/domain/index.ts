export * from './catalogue-state';
export * from './game-catalogue';
export * from './game-profile';
export * from './game-profiles-scope';
export * from './merge';
