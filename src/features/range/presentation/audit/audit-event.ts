/*
 * Joins the separate lookups into one presentation object for display. Title, description,
 * category and tone come from the action tables, the changes from the payload, and the subject is
 * chosen here from the device, the entity type or the payload. Nothing is cached or written back
 * to the event.
 */
import type { RangeAuditEvent } from '@/features/range/domain';
import { categoryOf, descriptionOf, type RangeAuditTone, titleOf, toneOf } from './actions';
import type { RangeAuditDetailItem } from './change-list';
import { readableChanges, targetSubject } from './changes';
import { filledText } from './values';

/** One entry of the server's log in plain words. */
export interface RangeAuditEventPresentation {
  readonly title: string;
  readonly description: string;
  readonly category: string;
  readonly tone: RangeAuditTone;
  /**
   * Undefined when there is neither a device name nor a known entity type; the sheet then omits
   * the row.
   */
  readonly subject: string | undefined;
  readonly changes: readonly RangeAuditDetailItem[];
}

export function rangeAuditEventPresentation(event: RangeAuditEvent): RangeAuditEventPresentation {
  return {
    title: titleOf(event),
    description: descriptionOf(event),
    category: categoryOf(event.action),
    tone: toneOf(event),
    subject: rangeAuditEventSubject(event),
    changes: readableChanges(event.action, event.payload),
  };
}

/**
 * Plain strings suit types that always read the same; functions are for those that need the event.
 * Being a Map, it gives undefined for a missing or unknown type.
 */
const subjects: ReadonlyMap<string | undefined, string | ((event: RangeAuditEvent) => string)> = new Map(
  Object.entries({
    target: ({ payload }: RangeAuditEvent) => targetSubject(payload),
    // filter(Boolean) drops an absent serial number, so no dangling separator is left.
    target_hub: ({ payload }: RangeAuditEvent) =>
      ['Target Hub', filledText(payload.hub_serial_number)].filter(Boolean).join(' · '),
    game: 'Игра',
    device: 'Привод',
    membership: 'Доступ сотрудника',
    invitation: 'Приглашение сотрудника',
    location: ({ locationName }: RangeAuditEvent) => locationName ?? 'Точка',
    organization: 'Тир',
    game_profile_catalog: 'Список игр',
    cabinet: 'Шкаф управления мишенями',
    controller_credential: 'Контроллер мишеней',
    offline_snapshot: 'Офлайн-настройки точки',
    offline_grant: 'Офлайн-доступ',
    offline_import: 'Офлайн-игра',
    offline_game: 'Офлайн-игра',
    user: 'Учётная запись',
    handover: 'Передача привода',
  }),
);

/** Whom or what the event is about. */
export function rangeAuditEventSubject(event: RangeAuditEvent): string | undefined {
  // The device comes first, whatever the entity type. The lane is compared with undefined, so a
  // lane 0 would still be printed.
  const { deviceName, laneNumber, entityType } = event;
  if (deviceName) return laneNumber === undefined ? deviceName : `Рубеж ${laneNumber} · ${deviceName}`;
  const subject = subjects.get(entityType);
  return typeof subject === 'function' ? subject(event) : subject;
}
