/*
 * Builds the fold of fault controls for one board and keeps them in step with its state. Edits
 * leave through the `change` callback as objects with the field to set; states come in through the
 * returned `show`, which passes each one on to the controls collected in `shown`. The labels and
 * options are a plain table, and the helpers above it tie each entry to a field of `BoardState`.
 */
import type { BoardState } from '../boards/control';
import { button, choice, faultsFold, type Input, toggle } from './dom';

type Change = (change: object) => void;
type Shown = { readonly root: HTMLElement; show(state: BoardState): void };
/**
 * Names of the fields whose type fits T. Each key maps to itself or to `never`, and the lookup by
 * all keys drops the nevers, so `FieldsOf<boolean>` admits `phoneBond` but not `ringSize`.
 */
type FieldsOf<T> = { [K in keyof BoardState]: BoardState[K] extends T ? K : never }[keyof BoardState];

/** Everything that can go wrong with a board, to be played by hand. */
export function faultControls(change: Change): Shown {
  const shown: Shown[] = [];
  // Registers the control and returns only its root, so a control can be created right inside the
  // table below. One that bypasses `add` gets no state.
  const add = (control: Shown) => {
    shown.push(control);
    return control.root;
  };
  // Adapts an input for one value to a control that takes the whole state, by picking the named
  // field.
  const field = <K extends keyof BoardState>(name: K, input: Input<BoardState[K]>) =>
    add({ root: input.root, show: (state) => input.show(state[name]) });
  // One name serves both directions: `phoneBond` is read from the state and is also the key of the
  // posted object. The cast is needed because the compiler does not reduce `BoardState[typeof
  // name]` to boolean.
  const flag = (label: string, name: FieldsOf<boolean>) =>
    field(name, toggle(label, (on) => change({ [name]: on })) as Input<BoardState[typeof name]>);
  const select = <K extends keyof BoardState>(
    label: string,
    name: K,
    options: readonly (readonly [BoardState[K] & (string | number), string])[],
  ) => field(name, choice(label, options, (value) => change({ [name]: value })) as Input<BoardState[K]>);
  // A one-off act has no value to display, so it does not go through `add`.
  const act = (label: string, what: object) => button(label, 'small', () => change(what));
  const loss = (label: string, name: 'loseWrites' | 'loseAnswers') => add(lossControl(label, name, change));

  const root = faultsFold(
    [
      act('Оборвать связь', { dropLink: true }),
      act('Подменить сессию', { replaceSession: true }),
      loss('Потерять запись', 'loseWrites'),
      loss('Потерять ответ', 'loseAnswers'),
    ],
    [
      select('Ответы', 'answerDelayMs', [
        [0, 'сразу'],
        [1000, 'через 1 с'],
        [4000, 'через 4 с'],
        [9000, 'не вовремя'],
      ]),
      select('Память выстрелов', 'ringSize', [
        [256, '256'],
        [5, '5'],
        [1, '1'],
      ]),
      select('Новая прошивка', 'firmware', [
        ['none', 'ставится'],
        ['rejected', 'не принимается'],
        ['stuck', 'просит одно и то же'],
        ['wrongVersion', 'остаётся старая'],
        ['neverBack', 'плата не вернётся'],
      ]),
      select('Автоотключение', 'autoOffAfterMs', [
        [600_000, 'через 10 мин'],
        [10_000, 'через 10 с'],
      ]),
      select('Плата', 'variant', [
        ['current', 'современная'],
        ['oldFirmware', 'прошивка до 10.6.1'],
        ['countersOnly', 'без памяти выстрелов'],
        ['noReadBack', 'лимиты не читаются'],
        ['noLimits', 'без лимитов'],
      ]),
      flag('Ключ сопряжения в планшете', 'phoneBond'),
      flag('Ключ сопряжения в плате', 'boardBond'),
      flag('Нет номера чипа', 'chipIdMissing'),
    ],
  );
  return {
    root,
    show: (state) => {
      for (const control of shown) control.show(state);
    },
  };
}

/** Each press loses one more; the number tells how many are still to be lost. */
function lossControl(label: string, name: 'loseWrites' | 'loseAnswers', change: Change): Shown {
  // The number last reported by the board. A press posts an absolute count and no increment: with
  // 2 waiting it sends 3. That is why `show` has to keep this up to date.
  let waiting = 0;
  const root = button(label, 'small', () => change({ [name]: waiting + 1 }));
  return {
    root,
    show: (state) => {
      waiting = state[name];
      root.textContent = waiting > 0 ? `${label}: ${waiting}` : label;
      root.classList.toggle('armed', waiting > 0);
    },
  };
}
