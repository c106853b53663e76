/*
 * Lets an operator change or end what one member or one invitation gives access to. The sheet owns
 * the busy flag and the error, and hands them down as `Changes`: the action components decide what
 * to call and which message follows, while `run` carries it out. Success ends in `onDone` with the
 * message; failure leaves the sheet open with an error in the footer. The member shown is read
 * from the controller, so a reload after a conflict changes what the actions start from.
 */
import CancelIcon from '@mui/icons-material/Cancel';
import CheckIcon from '@mui/icons-material/Check';
import LocationOnIcon from '@mui/icons-material/LocationOn';
import UnlockIcon from '@mui/icons-material/LockOpen';
import PauseIcon from '@mui/icons-material/PauseCircle';
import PersonRemoveIcon from '@mui/icons-material/PersonRemove';
import SendIcon from '@mui/icons-material/Send';
import Button from '@mui/material/Button';
import Divider from '@mui/material/Divider';
import InputAdornment from '@mui/material/InputAdornment';
import MenuItem from '@mui/material/MenuItem';
import Stack from '@mui/material/Stack';
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { isUnreachable, RangeApiException } from '@/core/api';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { confirmDialog, operatorText, ProgressButton, SectionTitle, Sheet, StatusBanner, useAlive } from '@/core/ui';
import type { RangeRole } from '@/features/auth/domain';
import { roleLabels } from '@/features/auth/presentation/roles';
import type { RangeMembersController } from '@/features/workspace/application/members-controller';
import type { RangeMember } from '@/features/workspace/domain';
import { RoleChoice } from './staff-parts';
import { isRevoked, isSuspended, memberStatus, memberTiming } from './staff-words';

interface MemberSheetProps {
  readonly members: RangeMembersController;
  readonly member: RangeMember;
  /** Takes what the operator is told of the change. */
  readonly onDone: (message: string) => void;
}

/**
 * What the action components need of the sheet's state; they all share one `busy`, so a running
 * change disables the buttons of the others too.
 */
interface Changes {
  readonly busy: boolean;
  /** Runs a change; the sheet goes with its message. */
  run(change: () => Promise<string>, failure?: string): void;
}

export function MemberSheet({ members: controller, member: opened, onDone }: MemberSheetProps) {
  const alive = useAlive();
  // `opened` is only a snapshot. The controller's entry with the same id comes first, and the
  // snapshot serves when the list no longer has that id, so the sheet still has something to show.
  const member = useNotifier(controller).members.find(({ id }) => id === opened.id) ?? opened;
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  // `change` does the request and resolves to the text for the operator; a rejection is turned
  // into the error text, with `failure` as the wording to fall back on.
  const run = async (change: () => Promise<string>, failure: string) => {
    setBusy(true);
    // Removes the error of the former attempt, so that it does not stand beside the progress of
    // the new one.
    setError(undefined);
    try {
      const message = await change();
      if (alive()) onDone(message);
    } catch (refused) {
      if (alive()) setError(operatorText(refused, failure));
      // The change may have been made all the same, or somebody else made one: go on from what the server has.
      if (isUnreachable(refused) || hasChangedMeanwhile(refused)) await controller.load();
    } finally {
      // Comes after the reload that may follow a failure, so the sheet stays locked until the
      // member on view is up to date.
      if (alive()) setBusy(false);
    }
  };
  const changes: Changes = {
    busy,
    // Returns nothing, so callers cannot wait for the outcome; whatever has to follow a success
    // belongs inside `change`.
    run: (change, failure = 'Не удалось сохранить изменение.') => unawaited(run(change, failure), 'change a member'),
  };
  const isInvitation = member.kind === 'invitation';
  // Two different component types: should the kind of the member change, React mounts the other
  // one afresh and edits not yet saved are gone.
  const Actions = isInvitation ? InvitationActions : MembershipActions;
  return (
    <Sheet
      testId="member-manage-sheet"
      title={isInvitation ? 'Приглашение' : 'Доступ сотрудника'}
      subtitle={member.displayName}
      maxHeight={0.9}
      locked={busy}
      // Below the actions it would be out of sight.
      footer={error && <StatusBanner testId="member-invite-error" text={error} error />}
    >
      <Stack spacing={1.5}>
        <Status member={member} />
        <Actions members={controller} member={member} changes={changes} forgetError={() => setError(undefined)} />
      </Stack>
    </Sheet>
  );
}

/**
 * 409 is the HTTP status Conflict: the request did not fit the present state on the server, so the
 * sheet has to read it again.
 */
function hasChangedMeanwhile(error: unknown): boolean {
  return error instanceof RangeApiException && error.statusCode === 409;
}

function Status({ member }: { member: RangeMember }) {
  const { label, colour, Icon } = memberStatus(member);
  return (
    <Stack
      direction="row"
      spacing={1.5}
      sx={{ p: 1.5, borderRadius: 1, border: 1, borderColor: colour, alignItems: 'center' }}
    >
      <Icon sx={{ color: colour }} />
      <div>
        <Typography sx={{ color: colour, fontWeight: 700 }}>{label}</Typography>
        <Typography variant="body2" color="textSecondary">
          {`${roleLabels[member.role]} · ${member.locationSummary}`}
        </Typography>
      </div>
    </Stack>
  );
}

/**
 * `onDone` is left out because the actions finish through `changes.run`, which calls it for them.
 */
interface ActionsProps extends Omit<MemberSheetProps, 'onDone'> {
  readonly changes: Changes;
  readonly forgetError: () => void;
}

/**
 * A revoked invitation keeps its buttons, but disabled. The label of the resend button depends on
 * the status, compared without regard to case or outer spaces, so "Expired" also offers to extend.
 */
function InvitationActions({ members, member, changes: { busy, run } }: ActionsProps) {
  const disabled = busy || isRevoked(member);
  const resend = () =>
    run(async () => {
      const sent = await members.resendInvitation(member);
      // Only a literal `false` reports the letter as unconfirmed; any other result counts as sent.
      // Either way the change itself succeeded, so both texts go the success route.
      return sent === false
        ? 'Срок продлён, но сервер не подтвердил отправку письма.'
        : 'Приглашение отправлено повторно.';
    }, 'Не удалось отправить приглашение.');
  const revoke = async () => {
    const isSure = await confirmDialog({
      title: 'Отозвать приглашение?',
      text: 'Ссылка из письма перестанет работать.',
      confirm: 'Отозвать',
      destructive: true,
    });
    // Nothing is marked busy while the question is open; the change starts only after a yes, and a
    // no leaves everything as it was.
    if (isSure) run(() => members.revokeInvitation(member).then(() => 'Приглашение отозвано.'));
  };
  return (
    <>
      <SectionTitle text="Приглашение" />
      <Typography>{memberTiming(member) ?? 'Срок приглашения не указан.'}</Typography>
      {member.emailSent === false && (
        <Typography color="primary">Сервер создал приглашение, но не подтвердил отправку письма.</Typography>
      )}
      <ProgressButton
        testId="member-invitation-resend"
        label={member.status.trim().toLowerCase() === 'expired' ? 'Продлить и отправить' : 'Отправить повторно'}
        icon={<SendIcon />}
        busy={busy}
        disabled={disabled}
        onClick={resend}
      />
      <Button
        data-testid="member-invitation-revoke"
        color="error"
        startIcon={<CancelIcon />}
        disabled={disabled}
        onClick={() => unawaited(revoke(), 'revoke an invitation')}
      >
        Отозвать приглашение
      </Button>
    </>
  );
}

/**
 * Role and location are saved together by one button, whereas blocking and revoking act at once
 * through `AccessActions`, which is not shown for a revoked member.
 */
function MembershipActions({ members: controller, member, changes: { busy, run }, forgetError }: ActionsProps) {
  const members = useNotifier(controller);
  const roles = members.availableRolesFor(member);
  // The select shows a blank when the location in use is not among these, as a value without a
  // matching item would be invalid for it.
  const locations = members.availableLocationsFor(member);
  // What the person has not touched follows the member, whom somebody else may be changing, too.
  const [edits, setEdits] = useState<{ readonly role?: RangeRole; readonly locationId?: string }>({});
  // Each field falls back by itself: after only the role was edited, the location still comes from
  // the member. For a member without a location the first offered one steps in.
  const { role = member.role, locationId = member.locationId ?? locations[0]?.id } = edits;
  const disabled = busy || isRevoked(member);
  // Compared with the member, not with the edits, so choosing another role and then the old one
  // again turns saving off. A location that was filled in for a member without one counts as a
  // change: "a" against undefined enables saving untouched.
  const isChanged = role !== member.role || locationId !== member.locationId;
  // An owner's role and location cannot be saved here. The test for undefined covers a member
  // without a location when none is offered either.
  const canSave = !disabled && member.role !== 'owner' && locationId !== undefined && isChanged;

  // `updateMember` gets a single location, so someone with two or more would lose the rest; hence
  // the question. With none or one there is nothing to lose, and the dialog is skipped.
  const save = async () => {
    const isSure =
      member.locationIds.length < 2 ||
      (await confirmDialog({
        title: 'Оставить одну точку?',
        text: `Сейчас у сотрудника ${member.locationSummary}. После сохранения останется только выбранная здесь.`,
        confirm: 'Сохранить',
      }));
    if (isSure) run(() => members.updateMember(member, { role, locationId }).then(() => 'Роль и точка обновлены.'));
  };
  return (
    <>
      <SectionTitle text="Роль" />
      <RoleChoice
        roles={roles}
        chosen={role}
        disabled={disabled}
        onChoose={(chosen) => {
          // The spread keeps a location picked earlier. An error from the last attempt is dropped,
          // as it spoke of other values.
          setEdits({ ...edits, role: chosen });
          forgetError();
        }}
      />
      <SectionTitle text="Точка" />
      <TextField
        select
        slotProps={{
          select: { SelectDisplayProps: { 'data-testid': 'member-manage-location', 'aria-label': 'Точка' } as object },
          input: {
            startAdornment: (
              <InputAdornment position="start">
                <LocationOnIcon />
              </InputAdornment>
            ),
          },
        }}
        value={locations.some(({ id }) => id === locationId) ? locationId : ''}
        disabled={disabled || !members.isOwner}
        onChange={({ target }) => {
          setEdits({ ...edits, locationId: target.value });
          forgetError();
        }}
      >
        {locations.map(({ id, name }) => (
          <MenuItem key={id} value={id}>
            {name}
          </MenuItem>
        ))}
      </TextField>
      <ProgressButton
        testId="member-manage-save"
        label="Сохранить роль и точку"
        icon={<CheckIcon />}
        busy={busy}
        disabled={!canSave}
        onClick={() => unawaited(save(), 'save a member')}
      />
      {!isRevoked(member) && <AccessActions members={members} member={member} changes={{ busy, run }} />}
    </>
  );
}

/**
 * Offers either restoring or suspending, by the member's present state, and revoking in both
 * cases. Restoring takes nothing away and runs without a question; the other two ask first.
 */
function AccessActions({ members, member, changes: { busy, run } }: Omit<ActionsProps, 'forgetError'>) {
  const suspend = async () => {
    const isSure = await confirmDialog({
      title: 'Временно заблокировать доступ?',
      text: 'Сотрудник не сможет запускать игры и работать офлайн, пока вы не вернёте доступ.',
      confirm: 'Заблокировать',
    });
    // `then` swaps the result for the message that `run` expects; a rejection passes through it
    // untouched and ends up as the sheet's error.
    if (isSure) run(() => members.suspend(member).then(() => 'Доступ временно заблокирован.'));
  };
  // Marked destructive, unlike suspending, because there is no button to undo it: the way back is
  // a new invitation.
  const revoke = async () => {
    const isSure = await confirmDialog({
      title: 'Отозвать доступ?',
      text: 'Сотрудник будет удалён из активной команды. Для возвращения понадобится новое приглашение.',
      confirm: 'Отозвать',
      destructive: true,
    });
    if (isSure) run(() => members.revoke(member).then(() => 'Доступ сотрудника отозван.'));
  };
  return (
    <>
      <Divider />
      {isSuspended(member) ? (
        <Button
          data-testid="member-manage-restore"
          variant="outlined"
          startIcon={<UnlockIcon />}
          disabled={busy}
          onClick={() => run(() => members.restore(member).then(() => 'Доступ сотрудника восстановлен.'))}
        >
          Вернуть доступ
        </Button>
      ) : (
        <Button
          data-testid="member-manage-suspend"
          variant="outlined"
          startIcon={<PauseIcon />}
          disabled={busy}
          onClick={() => unawaited(suspend(), 'suspend a member')}
        >
          Временно заблокировать
        </Button>
      )}
      <Button
        data-testid="member-manage-revoke"
        color="error"
        startIcon={<PersonRemoveIcon />}
        disabled={busy}
        onClick={() => unawaited(revoke(), 'revoke the access of a member')}
      >
        Отозвать доступ
      </Button>
    </>
  );
}
