/** How a device with a radio stands to the console: for the style sheet, and in words. */
export function linkOf(device: {
  readonly power: boolean;
  readonly inRange: boolean;
  readonly connected: boolean;
}): readonly [string, string] {
  if (!device.power) return ['off', 'без питания'];
  if (!device.inRange) return ['away', 'вне зоны'];
  return device.connected ? ['connected', 'на связи'] : ['waiting', 'ждёт пульт'];
}
