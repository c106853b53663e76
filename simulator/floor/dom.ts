/**
 * Builds the page's elements and wraps form controls in one small interface. The other builders
 * rest on `element`; `toggle` and `choice` return an `Input`, whose `root` goes on the page and
 * whose `show` writes a value into the control. Writing from script fires no `change` event, so a
 * polled state is not sent back as if the user had set it.
 */
type Child = Node | string;

export function element<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  className = '',
  ...children: Child[]
): HTMLElementTagNameMap[K] {
  const made = document.createElement(tag);
  made.className = className;
  // Strings become text nodes, so a label is not parsed as HTML.
  made.append(...children);
  return made;
}

/** Acts at the press, not at the release: a trigger must not wait. */
export function button(label: string, className: string, press: () => void): HTMLButtonElement {
  const made = element('button', className, label);
  made.type = 'button';
  made.addEventListener('pointerdown', (event) => event.button === 0 && press());
  made.addEventListener('keydown', (event) => {
    // Holding a key down repeats `keydown`; skipping the repeats gives one press per stroke.
    if (event.repeat || (event.key !== 'Enter' && event.key !== ' ')) return;
    event.preventDefault();
    press();
  });
  return made;
}

/** Everything that can go wrong, folded away: buttons side by side, then what can be set. */
export function faultsFold(actions: readonly Node[], settings: readonly Node[]): HTMLElement {
  const summary = element('summary', '', 'Неисправности');
  return element('details', 'faults', summary, element('div', 'actions', ...actions), ...settings);
}

/** A control that shows a value and changes it. */
export interface Input<T> {
  readonly root: HTMLElement;
  show(value: T): void;
}

export function toggle(label: string, change: (on: boolean) => void): Input<boolean> {
  const box = element('input');
  box.type = 'checkbox';
  box.addEventListener('change', () => change(box.checked));
  return {
    root: element('label', 'toggle', box, label),
    show: (on) => {
      box.checked = on;
    },
  };
}

export function choice<T extends string | number>(
  label: string,
  options: readonly (readonly [T, string])[],
  change: (value: T) => void,
): Input<T> {
  const list = element('select', '', ...options.map(([, text]) => element('option', '', text)));
  list.addEventListener('change', () => {
    const chosen = options[list.selectedIndex];
    // With nothing selected the index is -1, the lookup gives undefined and no change is sent.
    if (chosen) change(chosen[0]);
  });
  return {
    root: element('label', 'choice', label, list),
    show: (value) => {
      // Options are matched by position, which keeps numbers as numbers. A value that is not in
      // the list gives -1 and leaves the select blank.
      list.selectedIndex = options.findIndex(([option]) => option === value);
    },
  };
}
