/*
 * Checks a handover claim before it is sent and, when the server refuses it, turns the error into
 * operator text plus a flag that says whether a retry makes sense. The field filter keeps typed
 * text within the shape that the later length check expects.
 */
import { RangeApiException } from '@/core/api';
import { transferRefusal } from './transfer-refusal';

/** What the operator types from the previous owner's note. */
export interface HandoverClaimForm {
  readonly handoverId: string;
  readonly claimCode: string;
  readonly serialNumber: string;
  readonly displayName: string;
}

export type HandoverClaimFaults = Partial<Record<keyof HandoverClaimForm, string>>;

/**
 * Absent keys mean no fault, so an acceptable form gives an empty object. Hyphens do not count:
 * abcd-efgh-123 leaves 11 characters and is refused.
 */
export function handoverClaimFaults({ handoverId, claimCode }: HandoverClaimForm): HandoverClaimFaults {
  return {
    ...(!handoverId.trim().startsWith('dho_') && { handoverId: 'Введите ID передачи вида dho_…' }),
    ...(claimCode.replaceAll('-', '').trim().length !== 12 && { claimCode: 'Введите 12 символов кода' }),
  };
}

/** What the code's field takes of a typed or pasted text: XXXX-XXXX-XXXX. */
export function claimCodeInput(text: string): string {
  // Filtering comes before cutting: abcd-efgh_-1234-5 loses the underscore first, and the 14
  // characters kept are abcd-efgh-1234.
  return text.replace(/[^A-Za-z0-9-]/g, '').slice(0, 14);
}

export interface ClaimRefusal {
  readonly text: string;
  /** No other attempt with this handover can succeed. */
  readonly isFinal: boolean;
}

const finalCodes = ['handover_locked', 'handover_expired', 'handover_already_used', 'rate_limit_exceeded'];

/**
 * Without a RangeApiException there is no code to look up, so the refusal is not final.
 */
export function claimRefusal(error: unknown): ClaimRefusal {
  return {
    text: transferRefusal(error, refusals, 'Не удалось получить привод. Проверьте соединение и повторите.'),
    isFinal: error instanceof RangeApiException && finalCodes.includes(error.code),
  };
}

const refusals: Parameters<typeof transferRefusal>[1] = [
  [
    ['handover_locked'],
    'Передача заблокирована после неверных попыток. Попросите прежнего владельца создать новый код.',
  ],
  [['handover_expired'], 'Срок действия кода истёк. Попросите прежнего владельца создать новый.'],
  [['handover_already_used'], 'Эта передача уже завершена. Обновите список приводов.'],
  [['handover_target_mismatch'], 'Код выпущен для другой организации. Проверьте данные передачи.'],
  [['device_busy'], 'Привод участвует в незавершённой игре. Сначала остановите игру.'],
  [['rate_limit_exceeded'], 'Слишком много попыток. Повторите получение позже.'],
];
