/*
 * Shows the staff of a range and lets a manager invite people or change a member. The controller
 * holds the rows, the load state and the rights; the screen subscribes to it and hands it down to
 * the overview, the list and the footer. Inviting and managing each open a sheet and wait for its
 * result, which decides the snack. After an invitation the list is loaded again, while managing a
 * member shows only the sheet's message. One `InvitationRequests` object is shared by all openings
 * of the invite sheet.
 */
import AdminIcon from '@mui/icons-material/AdminPanelSettings';
import ErrorIcon from '@mui/icons-material/ErrorOutlined';
import ExpandIcon from '@mui/icons-material/ExpandMore';
import GroupAddIcon from '@mui/icons-material/GroupAdd';
import HelpIcon from '@mui/icons-material/HelpOutlined';
import LocationOnIcon from '@mui/icons-material/LocationOn';
import PeopleIcon from '@mui/icons-material/People';
import PersonAddIcon from '@mui/icons-material/PersonAdd';
import RefreshIcon from '@mui/icons-material/Refresh';
import ScheduleIcon from '@mui/icons-material/Schedule';
import Box from '@mui/material/Box';
import Chip from '@mui/material/Chip';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import LinearProgress from '@mui/material/LinearProgress';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { type ReactNode, useEffect, useState } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { count, invitationsWord, locationsWord, membersWord } from '@/core/text';
import { surfaces } from '@/core/theme/app-theme';
import {
  EmptyCard,
  ErrorCard,
  openSheet,
  Page,
  ProgressButton,
  PullToRefresh,
  showSnack,
  useAlive,
  useTextScale,
} from '@/core/ui';
import type { RangeRole } from '@/features/auth/domain';
import { roleLabels } from '@/features/auth/presentation/roles';
import type { RangeMembersController } from '@/features/workspace/application/members-controller';
import type { RangeMember } from '@/features/workspace/domain';
import { InvitationRequests, InviteSheet } from './invite-sheet';
import { MemberCard } from './member-card';
import { MemberSheet } from './member-sheet';
import { isRevoked, memberStatus, roleWords } from './staff-words';

/**
 * String keys keep the order they were written in, so an index here is a rank: owner 0,
 * administrator 1, technician 2, operator 3. Both `byRank` and `RoleGuide` depend on that order.
 */
const roles = Object.keys(roleWords) as readonly RangeRole[];

/** Who works at the range, with which rights, and who was invited. */
export function RangeMembersSettingsScreen({ members: controller }: { members: RangeMembersController }) {
  const alive = useAlive();
  const members = useNotifier(controller);
  // The initialiser makes one object for the life of the screen. Creating it inside `invite` would
  // lose what an earlier sheet left unsettled, and `isUnsure` could not be carried over to the
  // next opening.
  const [requests] = useState(() => new InvitationRequests());
  // Serves the pull gesture, the retry buttons and the end of `invite`. When the load ends in a
  // state other than 'ready', the requests are kept, because the list has not yet shown what
  // became of them.
  const load = async () => {
    await controller.load();
    // The list shows whatever became of an invitation without an answer.
    if (controller.state === 'ready') requests.forget();
  };
  // Runs on mount and again if another controller is passed. It calls the controller directly, so
  // this load leaves the requests untouched.
  useEffect(() => unawaited(controller.load(), 'load the staff'), [controller]);

  // The sheet ends in one of three ways: true when the letter went out, false when the invitation
  // exists but its letter was not sent, undefined when it closed without a result.
  const invite = async () => {
    const sent = await openSheet<boolean>((close) => (
      <InviteSheet members={controller} requests={requests} onSent={close} />
    ));
    // Closing without a result normally changes nothing, so no load is needed. If a request is
    // still unsure, the invitation may exist after all, and only a fresh list can tell.
    if (sent === undefined && !requests.isUnsure) return;
    // The person may have left the screen while the sheet was open. Then the snack is skipped, but
    // the load below still runs.
    if (sent !== undefined && alive()) {
      showSnack(sent ? 'Приглашение отправлено на email.' : 'Приглашение создано, но письмо не отправлено сервером.', {
        tone: sent ? 'success' : 'warning',
      });
    }
    await load();
  };
  // The sheet hands back the text to show. Undefined or an empty text means there is nothing to
  // tell, and no load is started from here in either case.
  const manage = async (member: RangeMember) => {
    const done = await openSheet<string>((close) => (
      <MemberSheet members={controller} member={member} onDone={close} />
    ));
    if (done && alive()) showSnack(done, { tone: 'success' });
  };

  return (
    <Page title="Сотрудники и доступ">
      <Box sx={{ height: '100%', display: 'flex', flexDirection: 'column' }}>
        <PullToRefresh testId="members-settings-list" onRefresh={load}>
          <Stack spacing={1.5} sx={{ p: 2, maxWidth: 720, mx: 'auto' }}>
            <Overview members={members} />
            {members.state === 'loading' && members.members.length > 0 && (
              <LinearProgress data-testid="members-refresh-progress" />
            )}
            <Stack direction="row" spacing={1} sx={{ alignItems: 'center' }}>
              <Typography variant="caption" component="h2" color="textSecondary" sx={{ fontWeight: 700 }}>
                СОТРУДНИКИ
              </Typography>
              <Chip size="small" label={members.members.length} />
            </Stack>
            <Typography variant="body2" color="textSecondary">
              {members.isOwner
                ? 'Вы видите всех, кто имеет доступ к тиру и его точкам.'
                : 'Здесь показаны сотрудники текущей точки.'}
            </Typography>
            <MemberList members={members} onLoad={load} onManage={manage} />
            <RoleGuide />
          </Stack>
        </PullToRefresh>
        {members.canManage && <InviteFooter members={members} onInvite={invite} />}
      </Box>
    </Page>
  );
}

/**
 * Counts people and invitations apart, whereas the chip beside the list heading counts every row.
 * With three memberships, one of them revoked, and one pending invitation, this card says 2
 * members and 1 invitation while the heading says 4.
 */
function Overview({ members }: { members: RangeMembersController }) {
  const { isOwner, availableInviteLocations: locations } = members;
  // A suspended membership still counts; only a revoked one drops out.
  const people = members.members.filter((member) => member.kind === 'membership' && !isRevoked(member)).length;
  // Openness is decided by `memberStatus`, so an invitation with the status 'expired' is counted
  // too, but a revoked one is not.
  const invited = members.members.filter(
    (member) => member.kind === 'invitation' && memberStatus(member).isOpenInvitation,
  ).length;
  return (
    <Box data-testid="members-settings-overview" sx={card}>
      <Stack direction="row" spacing={1.5}>
        <AdminIcon color="primary" />
        <Box>
          <Typography variant="caption" color="textSecondary">
            ДОСТУП И БЕЗОПАСНОСТЬ
          </Typography>
          <Typography variant="h3" component="p">
            Команда тира
          </Typography>
          <Typography variant="body2" color="textSecondary" sx={{ mt: 0.5 }}>
            {isOwner
              ? 'Приглашайте сотрудников и назначайте права для каждой точки.'
              : 'Приглашайте операторов и назначайте доступ к текущей точке.'}
          </Typography>
        </Box>
      </Stack>
      <Stack direction="row" useFlexGap spacing={1} sx={{ mt: 1.5, flexWrap: 'wrap' }}>
        <Chip icon={<PeopleIcon />} label={count(people, ...membersWord)} />
        {isOwner && locations.length > 0 && (
          <Chip icon={<LocationOnIcon />} label={count(locations.length, ...locationsWord)} />
        )}
        {invited > 0 && <Chip color="primary" icon={<ScheduleIcon />} label={count(invited, ...invitationsWord)} />}
      </Stack>
    </Box>
  );
}

/**
 * Base look shared by the overview, the inline error and the role guide. The last two spread it
 * first and then override single values, so the spread has to stay in front.
 */
const card = { p: 2, borderRadius: 1, border: 1, borderColor: 'divider', bgcolor: 'background.paper' } as const;

interface MemberListProps {
  readonly members: RangeMembersController;
  readonly onLoad: () => Promise<void>;
  readonly onManage: (member: RangeMember) => Promise<void>;
}

/**
 * Whole-card states for loading and failure appear only while there are no rows. Once rows exist
 * they stay visible during a reload or after an error, which then shows as a line above them.
 */
function MemberList({ members, onLoad, onManage }: MemberListProps): ReactNode {
  // While a change is running, `isMutating` withholds `onManage` from each card, so no second
  // member can be opened from the list in the meantime.
  const { state, members: rows, errorMessage, canManage, isMutating } = members;
  const retry = () => unawaited(onLoad(), 'load the staff');
  if (rows.length === 0 && state === 'loading') {
    return <EmptyCard testId="members-loading-state" icon={<CircularProgress />} title="Загружаем команду…" />;
  }
  if (rows.length === 0 && state === 'error') {
    // The controller may be in the error state without a message, hence the general text.
    const text = errorMessage ?? 'Не удалось загрузить сотрудников.';
    return <ErrorCard testId="members-error-state" retryTestId="members-error-retry" text={text} retry={retry} />;
  }
  // Error line and empty card do not exclude each other: with no rows, a message and a state other
  // than 'loading' or 'error', both are drawn.
  return (
    <>
      {errorMessage && <InlineError text={errorMessage} onRetry={retry} />}
      {rows.length === 0 && (
        <EmptyCard
          testId="members-empty-state"
          icon={<GroupAddIcon />}
          title="В списке пока никого нет"
          text={
            canManage ? 'Пригласите сотрудника и выберите ему роль.' : 'Сотрудники появятся здесь после приглашения.'
          }
        />
      )}
      {[...rows].sort(byRank).map((member) => (
        <MemberCard
          key={member.id}
          member={member}
          onManage={member.canManage && !isMutating ? () => unawaited(onManage(member), 'manage a member') : undefined}
        />
      ))}
    </>
  );
}

/**
 * Orders by rank, then by name. The list passes a copy to `sort`, which works in place and would
 * otherwise reorder the controller's own array.
 */
function byRank(a: RangeMember, b: RangeMember): number {
  // Negative puts `a` first: an owner against an operator gives 0 - 3 = -3.
  const rank = roles.indexOf(a.role) - roles.indexOf(b.role);
  const [left, right] = [a.displayName.toLowerCase(), b.displayName.toLowerCase()];
  // A rank difference of 0 is falsy and lets the names decide: -1 if left comes first, 1 if it
  // comes after, 0 if they are equal apart from case.
  return rank || (left < right ? -1 : Number(left > right));
}

/**
 * The alert role lets screen readers announce the text when the line appears, without moving the
 * focus.
 */
function InlineError({ text, onRetry }: { text: string; onRetry: () => void }) {
  return (
    <Stack
      data-testid="members-inline-error"
      role="alert"
      direction="row"
      spacing={1}
      sx={{ ...card, p: 0.5, pl: 1.5, alignItems: 'center', borderColor: 'error.main' }}
    >
      <ErrorIcon color="error" />
      <Typography variant="body2" sx={{ flex: 1 }}>
        {text}
      </Typography>
      <Tooltip title="Повторить">
        <IconButton aria-label="Повторить" onClick={onRetry}>
          <RefreshIcon />
        </IconButton>
      </Tooltip>
    </Stack>
  );
}

/**
 * Built on the native details and summary elements, so the browser keeps the open state and no
 * React state is needed. The arrow turns through the `[open] .mark` selector, which works only
 * while the class name on the icon matches.
 */
function RoleGuide() {
  return (
    <Box
      component="details"
      data-testid="members-role-guide"
      sx={{ ...card, py: 0.5, '&[open] .mark': { rotate: '180deg' } }}
    >
      <Stack
        component="summary"
        data-testid="members-role-guide-toggle"
        direction="row"
        spacing={1.5}
        sx={{ alignItems: 'center', minHeight: 48, cursor: 'pointer' }}
      >
        <HelpIcon color="primary" />
        <Typography sx={{ flex: 1, fontWeight: 700 }}>Что разрешают роли</Typography>
        <ExpandIcon className="mark" />
      </Stack>
      {roles.map((role) => {
        const { Icon, colour, guide } = roleWords[role];
        return (
          <Stack key={role} direction="row" spacing={1.5} sx={{ py: 1 }}>
            <Icon sx={{ color: colour }} />
            <Box>
              <Typography sx={{ fontWeight: 700, color: colour }}>{roleLabels[role]}</Typography>
              <Typography variant="body2" color="textSecondary">
                {guide}
              </Typography>
            </Box>
          </Stack>
        );
      })}
    </Box>
  );
}

/**
 * Drawn only for those who `canManage`. Without a location to invite to, the button is disabled
 * and the reason is shown above it.
 */
function InviteFooter({ members, onInvite }: { members: RangeMembersController; onInvite: () => Promise<void> }) {
  // The taller button makes room for enlarged text: a scale of exactly 1.3 still gets 50, anything
  // above gets 66.
  const isLarge = useTextScale() > 1.3;
  const canInvite = members.availableInviteLocations.length > 0;
  return (
    <Box sx={{ flex: 'none', px: 2, py: 1.5, borderTop: 1, borderColor: 'divider', bgcolor: surfaces.faint }}>
      <Box sx={{ maxWidth: 688, mx: 'auto' }}>
        {!canInvite && (
          <Typography data-testid="members-invite-disabled-reason" variant="body2" color="primary" sx={{ mb: 1 }}>
            Сначала создайте или выберите точку.
          </Typography>
        )}
        <ProgressButton
          testId="members-invite-button"
          ringTestId="members-invite-progress"
          label="Пригласить сотрудника"
          busyLabel="Отправляем…"
          icon={<PersonAddIcon />}
          busy={members.isMutating}
          disabled={!canInvite}
          onClick={() => unawaited(onInvite(), 'invite a member')}
          fullWidth
          sx={{ height: isLarge ? 66 : 50 }}
        />
      </Box>
    </Box>
  );
}
