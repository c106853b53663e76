/*
 * Lets the operator change the part of a board's Bluetooth name that follows the brand. The brand
 * is cut off for editing, shown as a fixed prefix, and put back before the full name is checked.
 */
import { utf8 } from '@/core/bytes';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { KeloDeviceFilter, type KeloDeviceSnapshot, nameOfOtherEquipment } from '@/features/devices/domain';
import { editDeviceSetting } from './device-setting-dialog';

const brand = 'Kelo ';
const longestName = 14;
const longestFullNameBytes = 20;

/** Gives what to tell the operator, if anything. */
export async function editBluetoothName(
  fleet: MultiKeloFleetController,
  { id, name }: KeloDeviceSnapshot,
): Promise<string | undefined> {
  const saved = await editDeviceSetting({
    title: 'Имя Bluetooth',
    label: 'Имя устройства',
    value: nameAfterBrand(name),
    prefix: brand,
    note: 'Новое имя появится при поиске после перезапуска питания платы.',
    maxLength: longestName,
    fault: bluetoothNameFault,
    save: (suffix) => fleet.renameBluetoothDevice(id, suffix),
  });
  if (saved === undefined) return undefined;
  return 'Имя сохранено. Перезапустите питание платы, чтобы применить его полностью.';
}

export function nameAfterBrand(name: string): string {
  // Only a brand at the very start goes, in whatever case: "KELO  Альфа" gives "Альфа", "My Kelo"
  // stays whole.
  return name.replace(/^Kelo\s*/i, '').trim();
}

export function bluetoothNameFault(suffix: string): string | undefined {
  // Spreading counts code points, so an emoji made of a surrogate pair is one character, not two.
  const characters = [...suffix];
  if (characters.length === 0) return 'Введите имя устройства';
  if (characters.length > longestName) return `Не больше ${longestName} символов`;
  if (characters.some((character) => character < ' ' || character === '\x7f')) return 'Уберите служебные символы';
  // Bytes run out before characters in Cyrillic: the brand takes 5, "Стрелок 8" takes 16, and 21
  // is over 20, though the text has just 9 characters.
  if (utf8(brand + suffix).length > longestFullNameBytes) return 'Имя слишком длинное для Bluetooth';
  return KeloDeviceFilter.acceptsNames([brand + suffix]) ? undefined : nameOfOtherEquipment;
}
