/** What decides about a field's icon, keyboard and corrections. */
export type AuthFieldKind = 'email' | 'password' | 'name' | 'phone' | 'token';

/** Tells what is wrong with a text, if anything. */
type Check = (text: string, texts: AuthTexts) => string | undefined;

/**
 * Describes one field for display and checking. Without `check` the text faces no demand, as with
 * the phone of an invitation.
 */
interface AuthFieldSpec {
  readonly kind: AuthFieldKind;
  readonly label: string;
  readonly hint: string;
  readonly autoComplete?: string;
  readonly check?: Check;
}

/**
 * Trimming serves the test only; the text itself is not changed.
 */
const required: Check = (text) => (text.trim() === '' ? 'Заполните поле' : undefined);

export const emailCheck: Check = (text, texts) => {
  const email = text.trim();
  const at = email.indexOf('@');
  const isEmail = at > 0 && at < email.length - 1 && email.includes('.', at);
  // The check for blank text goes first, so an empty field asks to be filled in and is not called
  // a wrong email.
  return required(text, texts) ?? (isEmail ? undefined : 'Введите корректный email');
};

/**
 * The length includes blanks at either end, as the text is not trimmed for it: 9 characters fail,
 * 10 pass.
 */
const newPasswordCheck: Check = (text, texts) =>
  required(text, texts) ?? (text.length < 10 ? 'Минимум 10 символов' : undefined);

/**
 * Makes a check tied to another field. The other text is looked up in `texts` at each run, so the
 * comparison uses the password as it is then, and it is exact, blanks and case included.
 */
const repeats =
  (password: AuthFieldKey): Check =>
  (text, texts) =>
    required(text, texts) ?? (text === texts[password] ? undefined : 'Пароли не совпадают');

/**
 * These pieces are spread into the specs below, where a member written later overrides an earlier
 * one. `as const` keeps `kind` a literal, as `AuthFieldKind` requires.
 */
const email = { kind: 'email', label: 'EMAIL', hint: 'owner@example.com', check: emailCheck } as const;
const phone = { kind: 'phone', label: 'ТЕЛЕФОН', hint: '+7 999 000-00-00', autoComplete: 'tel' } as const;
const password = { kind: 'password', label: 'ПАРОЛЬ' } as const;
/**
 * Has no `kind` or `label`, so it must be combined with `password` to make a full spec.
 */
const newPassword = { hint: 'Минимум 10 символов', autoComplete: 'new-password', check: newPasswordCheck } as const;
const confirmation = {
  kind: 'password',
  label: 'ПОВТОРИТЕ ПАРОЛЬ',
  hint: 'Введите пароль ещё раз',
  autoComplete: 'new-password',
} as const;
const firstName = { kind: 'name', label: 'ИМЯ', autoComplete: 'given-name', check: required } as const;
const lastName = { kind: 'name', label: 'ФАМИЛИЯ', autoComplete: 'family-name', check: required } as const;

/** The fields of each form, in the order of the page. */
export const authForms = {
  login: ['login-field', 'password-field'],
  registration: [
    'registration-first-name',
    'registration-last-name',
    'registration-email',
    'registration-phone',
    'registration-password',
  ],
  verification: ['verification-email'],
  forgotPassword: ['forgot-email'],
  resetPassword: ['reset-token', 'reset-password', 'reset-confirmation'],
  invitation: ['invitation-token'],
  invitationAccount: [
    'invitation-first-name',
    'invitation-last-name',
    'invitation-phone',
    'invitation-password',
    'invitation-confirmation',
  ],
} as const;

export type AuthFormName = keyof typeof authForms;
/**
 * The union of the keys listed in `authForms`. A key added there does not compile until
 * `authFields` describes it.
 */
export type AuthFieldKey = (typeof authForms)[AuthFormName][number];
/**
 * Holds the texts of all forms together, which is what lets `repeats` reach a neighbouring field.
 */
export type AuthTexts = Readonly<Record<AuthFieldKey, string>>;

/**
 * Forms that also ask for a password mark the email as `username`, so that a password manager can
 * pair the two; the forms with an email alone use `email`.
 */
export const authFields: Readonly<Record<AuthFieldKey, AuthFieldSpec>> = {
  'login-field': { ...email, autoComplete: 'username' },
  'password-field': { ...password, hint: 'Введите пароль', autoComplete: 'current-password', check: required },

  'registration-first-name': { ...firstName, hint: 'Анна' },
  'registration-last-name': { ...lastName, hint: 'Иванова' },
  'registration-email': { ...email, autoComplete: 'username' },
  'registration-phone': { ...phone, check: required },
  'registration-password': { ...password, ...newPassword },

  'verification-email': { ...email, autoComplete: 'email' },

  'forgot-email': { ...email, autoComplete: 'email' },

  'reset-token': { kind: 'token', label: 'ТОКЕН СБРОСА', hint: 'Вставьте токен', check: required },
  'reset-password': { ...password, ...newPassword, label: 'НОВЫЙ ПАРОЛЬ' },
  'reset-confirmation': { ...confirmation, check: repeats('reset-password') },

  'invitation-token': { kind: 'token', label: 'ТОКЕН ПРИГЛАШЕНИЯ', hint: 'Вставьте токен из ссылки', check: required },
  'invitation-first-name': { ...firstName, hint: 'Имя сотрудника' },
  'invitation-last-name': { ...lastName, hint: 'Фамилия сотрудника' },
  'invitation-phone': phone,
  'invitation-password': { ...password, ...newPassword },
  'invitation-confirmation': { ...confirmation, check: repeats('invitation-password') },
};
