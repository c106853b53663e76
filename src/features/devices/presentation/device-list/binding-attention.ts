/*
 * Turns the binding state of a resolution into the icon, title, text and button label of its card.
 * It is a pure mapping: another location of the same organisation goes to `boundElsewhere`, the
 * other states are settled in `bindingAttention`. The label is also the switch, since the card
 * draws no button without an `action`.
 */
import type { RangeDeviceResolution } from '@/features/range/domain';

interface BindingAttention {
  readonly icon: 'move' | 'organization' | 'handover' | 'info';
  readonly title: string;
  readonly text: string;
  /** The word on the button, when there is something to do. */
  readonly action?: string;
}

/** What a person is told about a board that somebody else holds. */
export function bindingAttention(resolution: RangeDeviceResolution, canManageHandovers: boolean): BindingAttention {
  const { state } = resolution.binding;
  if (state === 'boundSameOrganizationOtherLocation') return boundElsewhere(resolution);
  if (state === 'boundOtherOrganization') {
    return {
      icon: 'organization',
      title: 'Привод принадлежит другому тиру',
      text: 'Прежний владелец должен сначала оформить защищённую передачу. Данные чужой организации не раскрываются.',
      action: canManageHandovers ? 'Получить по коду / QR' : undefined,
    };
  }
  // Any state without wording of its own ends here, as a neutral notice with nothing to press.
  if (state !== 'handoverPending') {
    return { icon: 'info', title: 'Проверка привязки', text: 'Состояние привода обновилось.' };
  }
  const title = 'Ожидается получение привода';
  if (!canManageHandovers) {
    return { icon: 'handover', title, text: 'Принять переданный привод может только владелец организации.' };
  }
  const text = 'Введите ID и код передачи или отсканируйте QR владельца.';
  return { icon: 'handover', title, text, action: 'Получить привод' };
}

function boundElsewhere({ binding, serialNumber }: RangeDeviceResolution): BindingAttention {
  // With `||` an empty serial number is replaced too, so the sentence never starts with a gap.
  const board = serialNumber || 'Привод';
  // Without access to both locations the card still explains itself, but offers no button.
  if (!binding.canMove) {
    return {
      icon: 'move',
      title: 'Нужен доступ к другой точке',
      text: `${board} уже закреплён за другой точкой этой организации. Обратитесь к владельцу или технику с доступом к обеим точкам.`,
    };
  }
  const place = binding.currentLocation?.name ?? 'другой точкой';
  return {
    icon: 'move',
    title: 'Привод найден в другой точке',
    text: `${board} закреплён за «${place}». Перенос выполняется только после вашего подтверждения.`,
    action: 'Перенести сюда',
  };
}
