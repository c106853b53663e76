/*
 * Lets the signed-in person change email and phone in a sheet, then reports the result in a snack.
 * `editAccount` opens the sheet with the current user; the form compares its fields with that user
 * to decide whether saving makes sense and whether the password is needed. Both the comparison and
 * the request use the plain forms of email and phone, so spacing or case alone never counts as a
 * change. A phone takes effect at once, whereas a new email first waits for confirmation.
 */
import CheckIcon from '@mui/icons-material/Check';
import AccountIcon from '@mui/icons-material/ManageAccounts';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { isUnreachable } from '@/core/api';
import { exactInput, FormField, openSheet, operatorText, SheetForm, showSnack } from '@/core/ui';
import type {
  RangeAccountProfileUpdateResult,
  RangeSessionController,
} from '@/features/auth/application/session-controller';
import type { RangeUser } from '@/features/auth/domain';

/**
 * Only a rough shape: one @, no spaces, and a dot inside the part after it.
 */
const emailPattern = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
/**
 * A plus, a first digit other than 0, and 7 to 15 digits in all.
 */
const phonePattern = /^\+[1-9][0-9]{6,14}$/;

/** Changes how the range reaches the signed-in person, and tells what came of it. */
export async function editAccount(session: RangeSessionController, alive: () => boolean): Promise<void> {
  // Read once before the sheet opens, so the form keeps comparing with this user even if the
  // session changes meanwhile.
  const { user } = session;
  if (!user) return;
  const result = await openSheet<RangeAccountProfileUpdateResult>((close) => (
    <AccountEditorSheet session={session} user={user} onSaved={close} />
  ));
  if (result && alive())
    showSnack(outcome(result), { tone: result.emailChangeRequested && !result.emailSent ? 'warning' : 'success' });
}

/**
 * `emailSent` counts only when an email change was requested; a change of phone alone reports
 * plain success.
 */
function outcome({ emailChangeRequested, emailSent }: RangeAccountProfileUpdateResult): string {
  if (!emailChangeRequested) return 'Контактные данные сохранены.';
  return emailSent
    ? 'Новый email ждёт подтверждения. Ссылка отправлена в письме.'
    : 'Данные сохранены, но письмо не отправилось. Попробуйте отправить его ещё раз.';
}

const plainEmail = (text: string) => text.trim().toLowerCase();
/**
 * Drops spaces, dots, brackets and hyphens: '+1 (234) 567' becomes '+1234567', which just reaches
 * the 7 digits that `phonePattern` asks for.
 */
const plainPhone = (text: string) => text.trim().replace(/[\s().-]+/g, '');

function emailFault(text: string): string | undefined {
  const email = text.trim();
  if (email === '') return 'Введите email';
  return email.length > 254 || !emailPattern.test(email) ? 'Укажите корректный email' : undefined;
}

/**
 * An empty phone is valid and is sent as an empty text. Other input is tested in its plain form,
 * so separators are no fault.
 */
function phoneFault(text: string): string | undefined {
  const phone = plainPhone(text);
  return phone === '' || phonePattern.test(phone) ? undefined : 'Используйте международный формат: +79991234567';
}

interface AccountEditorSheetProps {
  readonly session: RangeSessionController;
  readonly user: RangeUser;
  readonly onSaved: (result: RangeAccountProfileUpdateResult) => void;
}

function AccountEditorSheet({ session, user, onSaved }: AccountEditorSheetProps) {
  // Starts with the address that awaits confirmation, if there is one, and not with the one still
  // in force.
  const [email, setEmail] = useState(user.pendingEmail ?? user.email);
  const [phone, setPhone] = useState(user.phone ?? '');
  const [password, setPassword] = useState('');
  // Keeps faults hidden until the first attempt to save. From then on they follow each edit.
  const [isChecked, setChecked] = useState(false);

  const isPending = user.pendingEmail !== undefined && plainEmail(email) === plainEmail(user.pendingEmail);
  // Only an address that is neither pending nor current needs the password. With A in force and B
  // pending, typing B or A asks for none, typing C does.
  const needsPassword = !isPending && plainEmail(email) !== plainEmail(user.email);
  const isSamePhone = plainPhone(phone) === plainPhone(user.phone ?? '');
  // Measured against the value the field started with, unlike `needsPassword`, which looks at the
  // pending and the current address separately. Going back from pending B to current A is thus a
  // change, though one without a password.
  const isSameEmail = plainEmail(email) === plainEmail(user.pendingEmail ?? user.email);
  const faults = {
    email: emailFault(email),
    phone: phoneFault(phone),
    password: needsPassword && password === '' ? 'Введите текущий пароль' : undefined,
  };
  // Reveals the faults and answers whether there are none. The answer comes from the values of
  // this render, so it does not wait for the new state.
  const check = () => {
    setChecked(true);
    return Object.values(faults).every((fault) => fault === undefined);
  };
  // If the update fails, `onSaved` is not reached and the error passes on to the form, which words
  // it through `errorText`.
  const save = async () => {
    // A password typed earlier stays in state when its field disappears, so it is left out here
    // unless it is still needed.
    const currentPassword = needsPassword ? password : undefined;
    onSaved(
      await session.updateAccountProfile({ email: plainEmail(email), phone: plainPhone(phone), currentPassword }),
    );
  };
  // With a pending email, saving stays possible even when nothing was edited, and the button then
  // offers to send the letter again. Once the phone differs, it reads as an ordinary save.
  return (
    <SheetForm
      testIds={{
        sheet: 'account-editor-sheet',
        close: 'account-editor-close',
        save: 'account-save-button',
        error: 'account-editor-error',
      }}
      icon={<AccountIcon color="primary" />}
      title="Контактные данные"
      subtitle="Используются для входа и уведомлений"
      save={isPending && isSamePhone ? 'ОТПРАВИТЬ ПИСЬМО ЕЩЁ РАЗ' : 'СОХРАНИТЬ'}
      busyLabel="СОХРАНЯЕМ…"
      saveIcon={isPending && isSamePhone ? undefined : <CheckIcon />}
      dismissible
      savesFromKeyboard
      canSave={!isSameEmail || !isSamePhone || user.pendingEmail !== undefined}
      check={check}
      onSave={save}
      errorText={(error) =>
        isUnreachable(error)
          ? 'Для изменения контактных данных нужен интернет. Подключитесь и попробуйте ещё раз.'
          : operatorText(error, 'Не удалось сохранить данные. Попробуйте ещё раз.')
      }
    >
      <FormField
        testId="account-email-field"
        label="Email"
        value={email}
        onEdit={setEmail}
        fault={isChecked && faults.email}
        type="email"
        input={{ ...exactInput, enterKeyHint: 'next' }}
        autoComplete="email"
      />
      <FormField
        testId="account-phone-field"
        label="Телефон"
        placeholder="+7 999 123-45-67"
        value={phone}
        onEdit={setPhone}
        fault={isChecked && faults.phone}
        type="tel"
        input={{ ...exactInput, enterKeyHint: needsPassword ? 'next' : 'done' }}
        autoComplete="tel"
      />
      {needsPassword && (
        <FormField
          testId="account-current-password-field"
          label="Текущий пароль"
          value={password}
          onEdit={setPassword}
          fault={isChecked && faults.password}
          type="password"
          input={{ ...exactInput, enterKeyHint: 'done' }}
          autoComplete="current-password"
        />
      )}
      <Typography variant="body2" color="textSecondary">
        Телефон изменится сразу. Новый email начнёт действовать только после подтверждения по ссылке.
      </Typography>
    </SheetForm>
  );
}
