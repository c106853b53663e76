/*
 * Checks the rules behind the settings dialogs without drawing them: lane numbers, Bluetooth
 * names, shots after power-on and the wording of failures. The cases sit mostly on the edges,
 * where an off-by-one would show.
 */
import { expect, it } from 'vitest';
import { RangeApiException } from '@/core/api';
import { ArgumentError, StateError } from '@/core/errors';
import { bluetoothNameFault, nameAfterBrand } from './bluetooth-name';
import { choiceOf, initialShotsOf } from './initial-shots';
import { laneNumberFault } from './lane-number';
import { settingErrorText } from './saving-setting';

// An empty text is right, as it takes the lane away, and "007" is read as 7.
it.each([
  ['', undefined],
  ['007', undefined],
  ['999', undefined],
  ['0', 'Введите число от 1 до 999'],
  ['1000', 'Введите число от 1 до 999'],
])('a lane "%s"', (text, fault) => {
  expect(laneNumberFault(text)).toBe(fault);
});

// "Стрелок8" fills the 20 bytes exactly, 5 for the brand and 15 for itself; one more blank is too
// much. Fourteen Latin letters come to 19 bytes, so there the character limit strikes first.
it.each([
  ['Стрелок', undefined],
  ['Стрелок8', undefined],
  ['Abcdefghijklmn', undefined],
  ['', 'Введите имя устройства'],
  ['Abcdefghijklmno', 'Не больше 14 символов'],
  ['a\tb', 'Уберите служебные символы'],
  ['Стрелок 8', 'Имя слишком длинное для Bluetooth'],
])('a Bluetooth name "%s"', (name, fault) => {
  expect(bluetoothNameFault(name)).toBe(fault);
});

it.each([
  ['KELO  Альфа', 'Альфа'],
  ['Kelo', ''],
  ['My Kelo', 'My Kelo'],
])('of the name "%s" the operator changes "%s"', (name, suffix) => {
  expect(nameAfterBrand(name)).toBe(suffix);
});

it('the first shots are blocked, unlimited or 1 to 254', () => {
  expect(choiceOf(0)).toEqual({ mode: 'blocked', count: '20' });
  // Splitting a stored value and joining it again must give the same number, the two special ends
  // included.
  expect([0, 1, 254, 255].map((value) => initialShotsOf(choiceOf(value)))).toEqual([0, 1, 254, 255]);
  // The empty text and "0" fall below 1; 255 is refused as a count because it already has a
  // meaning as a mode.
  const counts = ['', '0', '255'];
  expect(counts.map((count) => initialShotsOf({ mode: 'limited', count }))).toEqual(counts.map(() => undefined));
});

const refusal = (code: string, message = 'Ответ сервера.') => new RangeApiException({ code, message });

// A server message is shown when its code has no text here, but a blank one gives way to the
// general text. The words of a `TypeError` must not reach the operator.
it.each([
  [refusal('lane_in_use'), 'Этот номер рубежа уже занят другим приводом.'],
  [refusal('forbidden'), 'У вашей учётной записи нет прав на изменение рубежа.'],
  [refusal('transport_error'), 'Для сохранения подключитесь к интернету и повторите попытку.'],
  [refusal('operation_in_progress'), 'Ответ сервера.'],
  [refusal('any', ' '), 'Не удалось сохранить. Попробуйте ещё раз.'],
  [new StateError('Плата больше не доступна'), 'Плата больше не доступна'],
  [new ArgumentError(''), 'Проверьте введённое значение'],
  [new TypeError('x is undefined'), 'Не удалось сохранить. Проверьте соединение и попробуйте ещё раз.'],
])('%s is explained', (error, text) => {
  expect(settingErrorText(error)).toBe(text);
});
