/*
 * Translates availability states to and from their wire words, which are spelled the same on both
 * sides.
 */
import { wireEnum } from '@/core/json';

/** Shared by cabinets, shelves and targets. */
export type TargetAvailability = 'active' | 'maintenance' | 'disabled';
export const TargetAvailability = wireEnum<TargetAvailability>('Unknown target availability: ', {
  active: 'active',
  maintenance: 'maintenance',
  disabled: 'disabled',
});
