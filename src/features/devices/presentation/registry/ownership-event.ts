/*
 * Turns one ownership event of a board into a title, a sign and lines of text that a list can
 * draw. The event type picks the title and sign from a table, and details the event lacks are left
 * out of the lines.
 */
import { dayTimeText } from '@/core/text';
import type { RangeDeviceOwnershipEvent } from '@/features/range/domain';

type OwnershipSign = 'bound' | 'moved' | 'offered' | 'cancelled' | 'accepted' | 'other';

interface OwnershipKind {
  readonly title: string;
  readonly sign: OwnershipSign;
}

/**
 * Keyed by plain strings, so an event type missing here can still be looked up; it then gets the
 * general title and the sign 'other'.
 */
const kinds = new Map<string, OwnershipKind>([
  ['bind', { title: 'Первичная привязка', sign: 'bound' }],
  ['move', { title: 'Перенос между точками', sign: 'moved' }],
  ['handover_created', { title: 'Создана передача', sign: 'offered' }],
  ['handover_cancelled', { title: 'Передача отменена', sign: 'cancelled' }],
  ['handover_accepted', { title: 'Передача принята', sign: 'accepted' }],
]);

export interface OwnershipEntry extends OwnershipKind {
  /** What is known of it, from the time to the reason. */
  readonly lines: readonly string[];
}

export function ownershipEntry(event: RangeDeviceOwnershipEvent): OwnershipEntry {
  const { createdAt, beforeBindingVersion, afterBindingVersion, from, to, reason } = event;
  const time = dayTimeText(createdAt, 'phone');
  // One known side is enough for the line, with a dash for the other: only a target labelled A
  // gives '— → A'.
  const sides = (from ?? to) && `${from?.displayLabel ?? '—'} → ${to?.displayLabel ?? '—'}`;
  const lines = [`${time} · версия ${beforeBindingVersion} → ${afterBindingVersion}`, sides, actorName(event), reason];
  return {
    ...(kinds.get(event.eventType) ?? { title: 'Изменение владения', sign: 'other' }),
    lines: lines.filter((line) => line !== undefined),
  };
}

function actorName({ actor }: RangeDeviceOwnershipEvent): string | undefined {
  // An external actor is shown without a name, even when the event carries one.
  if (!actor) return undefined;
  return actor.external ? 'Сотрудник другой организации' : (actor.displayName ?? 'Пользователь');
}
