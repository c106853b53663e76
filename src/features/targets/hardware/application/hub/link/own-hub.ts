import type { HubFleetInfo } from '@/platform/hub-wire';
import { TargetHubException } from '../../../domain';
import type { HubBinding } from '../hub-options';

/** The structure of the location's targets is missing: no hub can be told from another. */
class TargetHubBindingUnavailableException extends TargetHubException {}

export function bindingError({ hubBindingErrorText }: HubBinding): TargetHubException {
  const waiting = 'Ожидание загрузки структуры мишеней этой точки. Подключение продолжится после загрузки.';
  return new TargetHubBindingUnavailableException(hubBindingErrorText() ?? waiting);
}

/** Another location's hub may be nearer than the own one. Nothing when it is the own one. */
export function refusalOf(binding: HubBinding, fleetInfo: HubFleetInfo | undefined): string | undefined {
  if (fleetInfo) {
    const { serialNumber } = fleetInfo;
    return binding.hubSerialAllowed(serialNumber) ? undefined : `Target Hub ${serialNumber} не привязан к этой точке`;
  }
  return binding.hubSerialBindingRequired()
    ? 'Эта прошивка Target Hub не сообщает serial; привязка точки не может быть проверена'
    : undefined;
}
