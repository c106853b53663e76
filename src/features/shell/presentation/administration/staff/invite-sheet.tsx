/*
 * Gathers an e-mail address, a role and a set of locations and sends them as one invitation. Each
 * send first takes an id from `InvitationRequests`, which gives the same id for the same content
 * until `forget` is called. `send` forgets only after the server has answered, so a failed attempt
 * leaves the id for the retry. The requests object comes in through the props, so what it
 * remembers does not depend on the state of this sheet.
 */
import MailIcon from '@mui/icons-material/MailOutlined';
import PersonAddIcon from '@mui/icons-material/PersonAdd';
import SendIcon from '@mui/icons-material/Send';
import { useState } from 'react';
import { useNotifier } from '@/core/state';
import { exactInput, FormField, operatorText, SectionTitle, SheetForm } from '@/core/ui';
import type { RangeRole } from '@/features/auth/domain';
import type { RangeMembersController } from '@/features/workspace/application/members-controller';
import { InvitedLocations } from './invited-locations';
import { RoleChoice } from './staff-parts';

const emailPattern = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/** A repeat must not invite twice, and another invitation must not pass for a repeat. */
export class InvitationRequests {
  /**
   * Holds just the latest content: sending A, then B, then A again gives the second A a new id.
   */
  private last?: { readonly content: string; readonly id: string };

  /** Something was sent and the server's answer is not known. */
  get isUnsure(): boolean {
    // True from the moment `idOf` is called, so also while the request is still under way.
    return this.last !== undefined;
  }

  /**
   * Compares the content as JSON text, so the order of the values matters, and they must be of a
   * kind that JSON can show: a `Set` would turn into "{}" whatever it holds.
   */
  idOf(...content: readonly unknown[]): string {
    const text = JSON.stringify(content);
    if (this.last?.content !== text) this.last = { content: text, id: `member-invite-${Date.now() * 1000}` };
    return this.last.id;
  }

  forget(): void {
    this.last = undefined;
  }
}

interface InviteSheetProps {
  readonly members: RangeMembersController;
  readonly requests: InvitationRequests;
  /** True: the letter is on its way. */
  readonly onSent: (isLetterSent: boolean) => void;
}

/** Invites somebody by e-mail, with one role for one or more locations. */
export function InviteSheet({ members: controller, requests, onSent }: InviteSheetProps) {
  const members = useNotifier(controller);
  const { availableInviteRoles: roles, availableInviteLocations: locations, currentLocationId } = members;
  const [email, setEmail] = useState('');
  const [emailError, setEmailError] = useState<string>();
  // Prefers the operator role, then the first one offered. With no roles it stays undefined, which
  // keeps the form from being saved.
  const [role, setRole] = useState<RangeRole | undefined>(roles.includes('operator') ? 'operator' : roles[0]);
  // Starts with the current location, or the first offered if the current one is not among them.
  // With no locations, `new Set(undefined)` gives an empty set and saving is off.
  const [chosen, setChosen] = useState<ReadonlySet<string>>(() => {
    const first = locations.find(({ id }) => id === currentLocationId) ?? locations[0];
    return new Set(first && [first.id]);
  });

  // Tests the trimmed text, the same form that `send` passes on, so spaces around the address do
  // no harm.
  const check = () => {
    const isRight = emailPattern.test(email.trim());
    setEmailError(isRight ? undefined : 'Введите корректный email');
    return isRight;
  };
  const send = async () => {
    if (!role) return;
    const invitation = { email: email.trim(), locationIds: chosen, role };
    // Sorted, so that ticking the same locations in another order still counts as the same
    // invitation and keeps its id.
    const clientRequestId = requests.idOf(invitation.email, role, [...chosen].sort());
    const isLetterSent = await controller.invite({ clientRequestId, ...invitation });
    // Skipped when `invite` throws; that is what lets the next attempt with unchanged fields go
    // out as a repeat.
    requests.forget();
    onSent(isLetterSent);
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
      dismissible
      save="Отправить приглашение"
      busyLabel="Отправляем…"
      saveIcon={<SendIcon />}
      canSave={role !== undefined && chosen.size > 0}
      check={check}
      onSave={send}
      errorText={(error) => operatorText(error, 'Не удалось отправить приглашение. Попробуйте ещё раз.')}
    >
      <SectionTitle text="Сотрудник" />
      <FormField
        testId="member-invite-email-field"
        label="Email"
        placeholder="name@example.com"
        autoFocus
        value={email}
        fault={emailError}
        onEdit={(text) => {
          setEmail(text);
          // The old fault no longer describes the text being typed; the next `check` sets it anew.
          setEmailError(undefined);
        }}
        before={<MailIcon />}
        input={{ ...exactInput, type: 'email', inputMode: 'email', enterKeyHint: 'next' }}
      />
      <SectionTitle text="Роль и права" />
      <RoleChoice roles={roles} chosen={role} disabled={false} onChoose={setRole} />
      <SectionTitle text="Область доступа" />
      <InvitedLocations
        locations={locations}
        chosen={chosen}
        canChoose={members.isOwner && locations.length >= 2}
        isAdministrators={members.isAdministrator && !members.isOwner}
        onChange={setChosen}
      />
    </SheetForm>
  );
}
