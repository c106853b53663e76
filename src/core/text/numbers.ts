interface MoneyStyle {
  /** What stands between groups of three digits: nothing, a no-break space or a thin space. */
  readonly group: '' | '\u00A0' | '\u2009';
  /** The text for a price of nothing. */
  readonly free?: string;
}

function grouped(digits: string, separator: string): string {
  return digits.replace(/\B(?=(\d{3})+$)/g, separator);
}

/** Minor units as text: cents only when there are any, then the currency code. */
export function money(minor: number, currency: string, style: MoneyStyle): string {
  if (minor === 0 && style.free !== undefined) return style.free;
  const size = Math.abs(minor);
  const cents = size % 100;
  const units = grouped(String(Math.floor(size / 100)), style.group);
  const sign = minor < 0 ? '-' : '';
  return `${sign}${units}${cents ? `,${String(cents).padStart(2, '0')}` : ''} ${currency}`;
}

/** Whole numbers without a fraction, all others with one digit behind the point. */
export function oneDecimal(x: number): string {
  return Number.isInteger(x) ? String(x) : x.toFixed(1);
}

/** `Math.round(-2.5)` is -2; this gives -3. */
export function roundHalfAway(x: number): number {
  return Math.sign(x) * Math.round(Math.abs(x));
}
