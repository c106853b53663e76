/*
 * Gives each range role its Russian label; the `Record` type makes a role without one a compile
 * error.
 */
import type { RangeRole } from '../domain/roles';

export const roleLabels: Readonly<Record<RangeRole, string>> = {
  owner: 'Владелец',
  technician: 'Техник',
  administrator: 'Администратор',
  operator: 'Оператор',
};
