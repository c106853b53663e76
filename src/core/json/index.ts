export * from './clone';
export * from './families';
export * from './fields';
export * from './values';
export * from './wire-enum';
