import { accountsActions } from './accounts';
import { auditActions } from './audit';
import { devicesActions } from './devices';
import { gamesActions } from './games';
import type { Actions } from './kernel';
import { maintenanceActions } from './maintenance';
import { offlineActions } from './offline';
import { organisationsActions } from './organisations';
import { outboxRowsActions } from './outbox-rows';
import { presetsActions } from './presets';
import { staffActions } from './staff';
import { statisticsActions } from './statistics';
import { targetsActions } from './targets';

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
