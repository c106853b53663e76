/*
 * Tells a person what happens to their data, opens the privacy policy, and offers to delete the
 * account. Deleting takes a second step: a sheet asks for the current password and passes it to
 * the `onDelete` that the screen was given. An empty password or a rejected deletion reaches the
 * saving dialog as an error, which is put into words there; success ends in a snack.
 */
import PersonRemoveIcon from '@mui/icons-material/PersonRemove';
import PrivacyTipIcon from '@mui/icons-material/PrivacyTip';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { refusal } from '@/core/api';
import { FormField, openSheet, operatorText, Page, SavingDialog, showSnack, useAlive, usePlatform } from '@/core/ui';
import { openPrivacyPolicy } from '@/features/auth/presentation/privacy-policy-link';

/** It may refuse, with the reason for the person. */
export type DeleteAccount = (password: string) => Promise<void>;

/** What the console does with a person's data, and the way out. */
export function RangeAccountPrivacyScreen({ onDelete }: { onDelete: DeleteAccount }) {
  const { links } = usePlatform();
  const alive = useAlive();
  return (
    <Page title="Данные аккаунта">
      <Box sx={{ maxWidth: 560, mx: 'auto', p: 2, display: 'flex', flexDirection: 'column', gap: 2 }}>
        <Typography variant="h2">Вы управляете своими данными</Typography>
        <Typography color="textSecondary">
          Контактные данные используются для входа и доступа к вашим точкам. Игры, статистика и действия сотрудников
          относятся к организации.
        </Typography>
        <Button
          data-testid="account-privacy-policy"
          variant="outlined"
          startIcon={<PrivacyTipIcon />}
          onClick={() => void openPrivacyPolicy(links, alive)}
        >
          Политика обработки данных
        </Button>
        <Typography variant="h2" sx={{ mt: 3 }}>
          Удаление аккаунта
        </Typography>
        <Typography color="textSecondary">
          Личные данные и доступ будут удалены. История игр и выручки останется у организации с обезличенным именем
          пользователя. Аккаунт восстановить нельзя.
        </Typography>
        <Button
          data-testid="account-delete-open"
          variant="outlined"
          color="error"
          startIcon={<PersonRemoveIcon />}
          onClick={() => void openSheet(() => <DeleteAccountDialog onDelete={onDelete} />)}
        >
          Удалить аккаунт
        </Button>
      </Box>
    </Page>
  );
}

/**
 * The password lives only in the state of this dialog, so it goes when the dialog closes, and the
 * next one starts empty.
 */
function DeleteAccountDialog({ onDelete }: { onDelete: DeleteAccount }) {
  const [password, setPassword] = useState('');
  const deleteAccount = async () => {
    if (password === '') {
      // Thrown instead of shown, so that it takes the same way through `errorText` as a refusal
      // from `onDelete`, which is not called in this case. Only an empty field is stopped; spaces
      // count as a password and are passed on unchanged.
      throw refusal('reauthentication_required', 'Введите текущий пароль');
    }
    // A rejection leaves the function here, so the message of success below appears only once the
    // deletion has gone through.
    await onDelete(password);
    // By now the session is gone, and this dialog with it.
    showSnack('Аккаунт удалён. История организации сохранена.', { tone: 'success' });
  };
  // With `closesOutside` off, a stray tap beside the dialog does not throw away the typed
  // password.
  return (
    <SavingDialog
      testId="account-delete-dialog"
      title="Удалить аккаунт"
      save="Удалить аккаунт"
      saveTestId="account-delete-confirm"
      destructive
      closesOutside={false}
      onSave={deleteAccount}
      errorText={(error) => operatorText(error, 'Не удалось подтвердить удаление. Проверьте соединение.')}
    >
      <Typography>
        Подтвердите удаление текущим паролем. Личные данные и доступ будут удалены без возможности восстановления.
      </Typography>
      <FormField
        testId="account-delete-password"
        type="password"
        label="Текущий пароль"
        fullWidth
        autoFocus
        value={password}
        onEdit={setPassword}
        input={{ autoComplete: 'current-password' }}
      />
    </SavingDialog>
  );
}
