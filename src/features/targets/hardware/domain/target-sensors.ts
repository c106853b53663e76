export * from '@/platform/hub-wire/target-hall';
export * from '@/platform/hub-wire/target-motor-speed';
export { TargetLifetimeStatistics } from '@/platform/hub-wire/target-statistics';
