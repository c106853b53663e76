import { ArgumentError } from '@/core/errors';

const uidText = /^[0-9A-F]{24}$/;

export function hubSerial(serial: string | null | undefined): string {
  return (serial ?? '').trim().toUpperCase();
}

/** Takes "HUB-0001" and "hub0001" for the same device. */
export function looseHardwareId(id: string | null | undefined): string {
  return (id ?? '').toUpperCase().replace(/[^0-9A-Z]/g, '');
}

/** The form in which a target's UID is bound to a place, whatever stands between its digits. */
export function uidForBind(uid: string | null | undefined): string {
  const digits = (uid ?? '').replace(/[^0-9a-f]/gi, '').toUpperCase();
  if (!uidText.test(digits)) throw new ArgumentError('must contain exactly 24 hexadecimal digits', 'hardwareUid', uid);
  return digits;
}

/** The same for comparing: a text that is no UID matches nothing. */
export function uidForIndex(uid: string | null | undefined): string | null {
  const digits = (uid ?? '').replace(/[\s:-]/g, '').toUpperCase();
  return uidText.test(digits) ? digits : null;
}
