export * from './access-policy';
export * from './client-info';
export * from './invitation';
export * from './invitation-token';
export { RangeRole, RangeRoleGrant } from './roles';
export * from './session';
export * from './user';
