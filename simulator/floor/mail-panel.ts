/*
 * Looks for letters every two seconds and lists them with a subject, an address and one action
 * each. `showMail` redraws the list only when the last letter has changed, and `letterRow` picks
 * the action by kind: confirm through the range, or copy a link or code for use in the console.
 */
import type { SimLetter } from '../server/records';
import { button, element } from './dom';
import { ask, repeat } from './requests';

const SUBJECTS: Readonly<Record<SimLetter['kind'], string>> = {
  verification: 'Подтвердите почту',
  email_change: 'Подтвердите новую почту',
  password_reset: 'Новый пароль',
  invitation: 'Приглашение',
};

/** Where in the console the copied text belongs: the address of a simulated server opens in no browser. */
const PLACES: Readonly<Record<SimLetter['kind'], string>> = {
  verification: '',
  email_change: '',
  password_reset: ' · вставьте в пульт: «Забыли пароль?»',
  invitation: ' · вставьте в пульт: «Принять приглашение»',
};

/** The letters that the range server sent, the newest first. */
export function showMail(panel: HTMLElement): void {
  const list = element('ul');
  panel.append(list);
  // Token of the last letter drawn; undefined stands for an empty mailbox. It starts as a string
  // so that the first look differs even without mail and draws the "no letters" row.
  let newest: string | undefined = '';
  repeat(2000, async () => {
    const { mail } = await ask<{ mail: readonly SimLetter[] }>('mail');
    // The letters come oldest first, so the last one tells whether something new arrived.
    // Comparing tokens spares the rows, and the changed labels of their buttons, from being
    // rebuilt at each look.
    if (mail.at(-1)?.token === newest) return;
    newest = mail.at(-1)?.token;
    list.replaceChildren(
      ...(mail.length > 0 ? mail.toReversed().map(letterRow) : [element('li', 'empty', 'Писем пока нет')]),
    );
  });
}

/**
 * Both confirming kinds get a button that confirms by address. The others offer the link to copy,
 * or the token if the letter has no link.
 */
function letterRow(letter: SimLetter): HTMLElement {
  const time = new Date(letter.sent_at).toLocaleTimeString('ru', { hour: '2-digit', minute: '2-digit' });
  return element(
    'li',
    '',
    element(
      'div',
      '',
      element('b', '', SUBJECTS[letter.kind]),
      element('span', '', `${letter.address} · ${time}${PLACES[letter.kind]}`),
    ),
    letter.kind === 'verification' || letter.kind === 'email_change'
      ? confirmButton(letter.address)
      : copyButton(letter.link ? 'Скопировать ссылку' : 'Скопировать код', letter.link ?? letter.token),
  );
}

function confirmButton(email: string): HTMLElement {
  const made = button('Перейти по ссылке', 'small', async () => {
    // The label changes only after the answer, so a failed request leaves the button ready for
    // another press.
    await ask('confirm', { email });
    made.textContent = 'Подтверждено';
    made.disabled = true;
  });
  return made;
}

function copyButton(label: string, text: string): HTMLElement {
  const made = button(label, 'small', async () => {
    await navigator.clipboard.writeText(text);
    made.textContent = 'Скопировано';
  });
  made.title = text;
  return made;
}
