/*
 * Reads what a game costs and what was paid and refunded, and refuses answers that contradict
 * themselves. The record keeps only the currency and the three sums; status, method, references,
 * times and the person who changed them are parsed for their validity and then dropped. A single
 * bad detail therefore fails the whole finance object, even though nothing later reads that
 * detail.
 */
import { ArgumentError } from '@/core/errors';
import { Fields, recordFamily, wireEnum } from '@/core/json';
import { currencyCode, type InitOf, int, optionalText, record } from '@/core/record';
import { RangeGameActor } from './game-actor';

/**
 * The type and the constant below share a name, so one import serves both as the union and as its
 * translation from wire values.
 */
export type RangePaymentStatus =
  'notRequired' | 'unpaid' | 'partiallyPaid' | 'paid' | 'partiallyRefunded' | 'refunded' | 'cancelled';
export const RangePaymentStatus = wireEnum<RangePaymentStatus>('Unknown payment status: ', {
  notRequired: 'not_required',
  unpaid: 'unpaid',
  partiallyPaid: 'partially_paid',
  paid: 'paid',
  partiallyRefunded: 'partially_refunded',
  refunded: 'refunded',
  cancelled: 'cancelled',
});

export type RangePaymentMethod = 'cash' | 'card' | 'sbp' | 'bankTransfer' | 'online' | 'complimentary' | 'other';
export const RangePaymentMethod = wireEnum<RangePaymentMethod>('Unknown payment method: ', {
  cash: 'cash',
  card: 'card',
  sbp: 'sbp',
  bankTransfer: 'bank_transfer',
  online: 'online',
  complimentary: 'complimentary',
  other: 'other',
});

/** The largest sum of money a record holds, in minor units. */
export const maxAmountMinor = 1_000_000_000_000;

const FinanceFields = record({
  currency: currencyCode,
  priceAmountMinor: int(0, maxAmountMinor),
  paidAmountMinor: int(0, maxAmountMinor),
  refundedAmountMinor: int(0, maxAmountMinor),
});

/** What a game costs, and what was paid and given back, in minor units. */
export class RangeGameFinance extends FinanceFields {
  constructor(init: InitOf<typeof FinanceFields>) {
    super(init);
    // Equal sums are a full refund and pass: 1000 paid allows 1000 back, but not 1001. The check
    // follows `super` because it reads the fields set there.
    if (this.refundedAmountMinor > this.paidAmountMinor) {
      throw new ArgumentError('A refund cannot exceed the paid amount.');
    }
  }

  static fromJson(json: unknown): RangeGameFinance {
    const f = new Fields(json, recordFamily, 'finance');
    // Missing sums count as 0 and a missing currency as RUB, so an empty object reads as a free
    // game with nothing paid.
    const priceAmountMinor = f.intOr('price_amount_minor', 0);
    const currency = f.textOr('currency', 'RUB');
    // Called only for its error on an unknown status; the result is not kept.
    RangePaymentStatus.fromWire(f.textOr('payment_status', 'not_required'));
    const paidAmountMinor = f.intOr('paid_amount_minor', 0);
    const refundedAmountMinor = f.intOr('refunded_amount_minor', 0);
    checkPaymentDetails(f);
    return new RangeGameFinance({ priceAmountMinor, currency, paidAmountMinor, refundedAmountMinor });
  }
}

/** The console shows none of these, but an answer that breaks their rules is not to be trusted. */
function checkPaymentDetails(f: Fields): void {
  const method = f.raw('payment_method');
  // A blank method, or one that is not a string, is passed over without an error; any other text
  // must name a known method once trimmed.
  if (typeof method === 'string' && method.trim()) RangePaymentMethod.fromWire(method.trim());
  optionalText(f.textOpt('payment_reference'), 190, 'paymentReference');
  optionalText(f.textOpt('note'), 500, 'note');
  // Reading is the check: a malformed time throws here, and the parsed value is not used.
  for (const key of ['paid_at', 'refunded_at', 'updated_at']) f.timeOpt(key);
  RangeGameActor.fromField(f, 'updated_by');
}
