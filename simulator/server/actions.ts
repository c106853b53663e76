/*
 * Merges the action tables of the accounts, devices, games, offline and targets modules, and the
 * audit table, into one lookup from action name to handler. For a shared key a later spread
 * replaces an earlier one without an error, so action names must stay unique across the tables.
 */
import { accountsActions } from './accounts/accounts';
import { organisationsActions } from './accounts/organisations';
import { staffActions } from './accounts/staff';
import { auditActions } from './audit';
import { devicesActions } from './devices/devices';
import { maintenanceActions } from './devices/maintenance';
import { gamesActions } from './games/games';
import { presetsActions } from './games/presets';
import { statisticsActions } from './games/statistics';
import type { Actions } from './kernel';
import { offlineActions } from './offline/offline';
import { outboxRowsActions } from './offline/outbox-rows';
import { targetsActions } from './targets/targets';

export const actions: Actions = {
  ...accountsActions,
  ...organisationsActions,
  ...staffActions,
  ...devicesActions,
  ...maintenanceActions,
  ...auditActions,
  ...gamesActions,
  ...presetsActions,
  ...statisticsActions,
  ...targetsActions,
  ...outboxRowsActions,
  ...offlineActions,
};
