/** The form in which serial numbers are compared; nothing for a blank one, which matches nothing. */
export function serialKey(serial: string | null | undefined): string | null {
  return serial?.trim().toUpperCase() || null;
}
