/*
 * Answers from a location's target structure which hubs may be used there. Nothing is cached: each
 * question reads the structure afresh, so a newly loaded one counts at once.
 */
import type { HubBinding } from '../hardware/application/hub/hub-options';
import { hubSerial } from '../hardware/domain';
import type { TargetManagementController } from './target-management-controller';

/** Any structure of this location does, also while a newer one is being loaded or cannot be. */
export function hubBindingOf(structure: TargetManagementController): HubBinding {
  // Serials are normalised before they are compared, and cabinets without one are left out.
  // Without a layout the set is empty.
  const namedHubs = () => {
    const cabinets = structure.layout?.cabinets ?? [];
    return new Set(cabinets.map((one) => hubSerial(one.controllerReference)).filter((serial) => serial !== ''));
  };
  return {
    hubSerialBindingRequired: () => namedHubs().size > 0,
    hubBindingReady: () => structure.layout !== undefined,
    hubBindingErrorText: () => {
      // The default applies only while `errorMessage` is undefined.
      const { state, errorMessage = 'Повторите загрузку структуры.' } = structure;
      return state === 'error' ? `Не удалось загрузить структуру мишеней этой точки. ${errorMessage}` : undefined;
    },
    reloadHubBinding: async () => {
      if (structure.state !== 'loading') await structure.load();
    },
    // Where no cabinet names a hub, any serial passes.
    hubSerialAllowed: (serial) => namedHubs().size === 0 || namedHubs().has(hubSerial(serial)),
  };
}
