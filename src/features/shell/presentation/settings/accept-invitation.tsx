import KeyIcon from '@mui/icons-material/Key';
import Button from '@mui/material/Button';
import { useState } from 'react';
import { logFailure } from '@/core/log';
import { DialogFrame, exactInput, FormField, openSheet, operatorText, showSnack } from '@/core/ui';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';

/** Asks for the token or the link of an invitation, and adds its access to the signed-in person. */
export async function acceptExistingInvitation(
  session: RangeSessionController,
  workspace: RangeWorkspaceController,
  alive: () => boolean,
): Promise<void> {
  const token = await openSheet<string>((close) => <InvitationTokenDialog onAccept={close} onCancel={() => close()} />);
  if (!token || !alive()) return;
  try {
    await session.acceptInvitationForCurrentUser(token);
    await workspace.retry();
    if (!alive()) return;
    // The invitation is accepted either way; only a list that was loaded shows its access.
    if (workspace.state === 'ready') showSnack('Приглашение принято. Доступ обновлён.', { tone: 'success' });
    else showSnack('Приглашение принято. Доступ появится, когда обновится список точек.', { tone: 'warning' });
  } catch (error) {
    logFailure('accept an invitation', error);
    const text = operatorText(error, 'Не удалось принять приглашение. Попробуйте ещё раз.');
    if (alive()) showSnack(text, { tone: 'error' });
  }
}

function InvitationTokenDialog({ onAccept, onCancel }: { onAccept: (token: string) => void; onCancel: () => void }) {
  const [text, setText] = useState('');
  const token = text.trim();
  const accept = () => {
    if (token) onAccept(token);
  };
  return (
    <DialogFrame
      title="Принять приглашение"
      actions={
        <>
          <Button color="inherit" onClick={onCancel}>
            Отмена
          </Button>
          <Button variant="contained" disabled={!token} onClick={accept}>
            Принять
          </Button>
        </>
      }
    >
      <FormField
        autoFocus
        fullWidth
        margin="dense"
        label="Токен из письма"
        value={text}
        onEdit={setText}
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return;
          // The key would go on to the button that gets the focus back, and open the dialog once more.
          event.preventDefault();
          accept();
        }}
        before={<KeyIcon />}
        input={{ ...exactInput, autoComplete: 'off' }}
      />
    </DialogFrame>
  );
}
