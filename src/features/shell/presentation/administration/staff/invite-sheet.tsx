import MailIcon from '@mui/icons-material/MailOutlined';
import PersonAddIcon from '@mui/icons-material/PersonAdd';
import SendIcon from '@mui/icons-material/Send';
import InputAdornment from '@mui/material/InputAdornment';
import TextField from '@mui/material/TextField';
import { useRef, useState } from 'react';
import { useNotifier } from '@/core/state';
import { operatorText, SectionTitle, SheetForm } from '@/core/ui';
import type { RangeRole } from '@/features/auth/domain';
import type { RangeMembersController } from '@/features/workspace/application/members-controller';
import { LocationAccess } from './location-access';
import { RoleChoice } from './staff-parts';

const emailPattern = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

interface InviteSheetProps {
  readonly members: RangeMembersController;
  /** True: the letter is on its way. */
  readonly onSent: (isLetterSent: boolean) => void;
}

/** Invites somebody by e-mail, with one role for one or more locations. */
export function InviteSheet({ members: controller, onSent }: InviteSheetProps) {
  const members = useNotifier(controller);
  const { availableInviteRoles: roles, availableInviteLocations: locations, currentLocationId } = members;
  const [email, setEmail] = useState('');
  const [emailError, setEmailError] = useState<string>();
  const [role, setRole] = useState<RangeRole | undefined>(roles.includes('operator') ? 'operator' : roles[0]);
  const [chosen, setChosen] = useState<ReadonlySet<string>>(() => {
    const first = locations.find(({ id }) => id === currentLocationId) ?? locations[0];
    return new Set(first && [first.id]);
  });
  // A repeat must not invite twice, and another invitation must not pass for a repeat.
  const requestId = useRef<string>(undefined);
  const change = <T,>(set: (value: T) => void) => {
    return (value: T) => {
      requestId.current = undefined;
      set(value);
    };
  };

  const check = () => {
    const isRight = emailPattern.test(email.trim());
    setEmailError(isRight ? undefined : 'Введите корректный email');
    return isRight;
  };
  const send = async () => {
    if (!role) return;
    requestId.current ??= `member-invite-${Date.now() * 1000}`;
    const clientRequestId = requestId.current;
    onSent(await controller.invite({ clientRequestId, email: email.trim(), locationIds: chosen, role }));
  };
  return (
    <SheetForm
      testIds={{
        sheet: 'member-invite-sheet',
        save: 'member-invite-submit',
        progress: 'member-invite-submit-progress',
        error: 'member-invite-error',
      }}
      icon={<PersonAddIcon color="primary" />}
      title="Пригласить сотрудника"
      subtitle="Назначьте роль и точки доступа"
      maxHeight={0.92}
      save="Отправить приглашение"
      busyLabel="Отправляем…"
      saveIcon={<SendIcon />}
      canSave={role !== undefined && chosen.size > 0}
      check={check}
      onSave={send}
      errorText={(error) => operatorText(error, 'Не удалось отправить приглашение. Попробуйте ещё раз.')}
    >
      <SectionTitle text="Сотрудник" />
      <TextField
        label="Email"
        placeholder="name@example.com"
        autoFocus
        value={email}
        error={emailError !== undefined}
        helperText={emailError}
        onChange={({ target }) => {
          change(setEmail)(target.value);
          setEmailError(undefined);
        }}
        slotProps={{
          htmlInput: {
            'data-testid': 'member-invite-email-field',
            type: 'email',
            inputMode: 'email',
            autoCapitalize: 'none',
            autoCorrect: 'off',
            spellCheck: false,
            enterKeyHint: 'next',
          },
          input: {
            startAdornment: (
              <InputAdornment position="start">
                <MailIcon />
              </InputAdornment>
            ),
          },
        }}
      />
      <SectionTitle text="Роль и права" />
      <RoleChoice roles={roles} chosen={role} disabled={false} onChoose={change(setRole)} />
      <SectionTitle text="Область доступа" />
      <LocationAccess
        locations={locations}
        chosen={chosen}
        canChoose={members.isOwner && locations.length >= 2}
        isAdministrators={members.isAdministrator && !members.isOwner}
        onChange={change(setChosen)}
      />
    </SheetForm>
  );
}
