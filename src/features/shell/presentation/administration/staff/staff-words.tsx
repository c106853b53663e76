/*
 * Holds the words, colours and icons for roles and member statuses, and turns a raw status text
 * into one of them. `memberStatus` first singles out revoked invitations and then walks an ordered
 * table of patterns. `isRevoked` and `isSuspended` test the same raw text directly, for callers
 * that need a yes or no. Nothing here keeps state; only `memberTiming` reads the clock, and only
 * if no `now` is passed.
 */
import AdminIcon from '@mui/icons-material/AdminPanelSettings';
import BlockIcon from '@mui/icons-material/Block';
import BuildIcon from '@mui/icons-material/Build';
import CancelIcon from '@mui/icons-material/Cancel';
import CheckCircleIcon from '@mui/icons-material/CheckCircle';
import HelpIcon from '@mui/icons-material/HelpOutlined';
import PersonRemoveIcon from '@mui/icons-material/PersonRemove';
import PlayIcon from '@mui/icons-material/PlayCircle';
import ScheduleIcon from '@mui/icons-material/Schedule';
import TimerOffIcon from '@mui/icons-material/TimerOff';
import PremiumIcon from '@mui/icons-material/WorkspacePremium';
import type { SvgIconProps } from '@mui/material/SvgIcon';
import type { ComponentType } from 'react';
import { plural, shortDayAtTimeText } from '@/core/text';
import { colours } from '@/core/theme/app-theme';
import { type Instant, instantFromMs } from '@/core/time/instant';
import type { RangeRole } from '@/features/auth/domain';
import type { RangeMember } from '@/features/workspace/domain';

type Icon = ComponentType<SvgIconProps>;

interface RoleWords {
  readonly colour: string;
  readonly Icon: Icon;
  /** Beside the choice of a role. */
  readonly short: string;
  /**
   * The longer text, shown in the role guide of the staff screen.
   */
  readonly guide: string;
}

/** In the order of their rank. */
export const roleWords: Readonly<Record<RangeRole, RoleWords>> = {
  owner: {
    colour: colours.accent,
    Icon: PremiumIcon,
    short: 'Полный доступ ко всей организации',
    guide: 'Полный доступ к организации и всем точкам.',
  },
  administrator: {
    colour: colours.blue,
    Icon: AdminIcon,
    short: 'Настраивает игры и приглашает операторов',
    guide: 'Настраивает игры и приглашает операторов своей точки.',
  },
  technician: {
    colour: colours.lime,
    Icon: BuildIcon,
    short: 'Настраивает оборудование точки',
    guide: 'Настраивает оборудование назначенной точки.',
  },
  operator: {
    colour: 'rgba(255, 255, 255, 0.60)',
    Icon: PlayIcon,
    short: 'Запускает и останавливает игры',
    guide: 'Запускает и останавливает игры назначенной точки.',
  },
};

interface MemberStatus {
  readonly label: string;
  readonly colour: string;
  readonly Icon: Icon;
  /** Somebody may still accept it. */
  readonly isOpenInvitation: boolean;
}

/**
 * Closed is the default, so a table row has to say explicitly that its invitation is still open.
 */
const status = (label: string, colour: string, Icon: Icon, isOpenInvitation = false): MemberStatus => ({
  label,
  colour,
  Icon,
  isOpenInvitation,
});

/** The first pattern that fits decides. */
const statuses: readonly (readonly [RegExp, MemberStatus])[] = [
  [/^expired$/, status('Срок истёк', colours.accent, TimerOffIcon, true)],
  [/invite|pending/, status('Ожидает входа', colours.accent, ScheduleIcon, true)],
  [/revoke/, status('Доступ отозван', 'rgba(255, 255, 255, 0.38)', PersonRemoveIcon)],
  [/disable|inactive|suspend/, status('Доступ отключён', 'rgba(255, 255, 255, 0.60)', BlockIcon)],
  [/^(active|enabled|accepted)$/, status('Активен', colours.lime, CheckCircleIcon)],
  [/^/, status('Статус не определён', 'rgba(255, 255, 255, 0.54)', HelpIcon)],
];

/**
 * Kept outside the table because the same word means something else for a membership, where the
 * table answers 'Доступ отозван'.
 */
const revokedInvitation = status('Приглашение отозвано', 'rgba(255, 255, 255, 0.38)', CancelIcon);

export function memberStatus(member: RangeMember): MemberStatus {
  // Must come before the table: a status such as 'invite_revoked' would otherwise fit the `invite`
  // pattern first and count as open.
  if (member.kind === 'invitation' && isRevoked(member)) return revokedInvitation;
  // The patterns are written in lower case and some are anchored, so ' Pending ' has to become
  // 'pending' before it is tested.
  const word = member.status.trim().toLowerCase();
  // The last pattern, `/^/`, fits any text, even an empty one, so `find` always succeeds and the
  // fallback only satisfies the type checker.
  return statuses.find(([pattern]) => pattern.test(word))?.[1] ?? revokedInvitation;
}

/**
 * Finds the word anywhere and in any case, so 'REVOKED' fits without being trimmed or lowered
 * first.
 */
export function isRevoked({ status }: RangeMember): boolean {
  return /revoke/i.test(status);
}

export function isSuspended({ status }: RangeMember): boolean {
  return /suspend|disable/i.test(status);
}

/** How long an invitation holds and how often it went out. */
export function memberTiming(member: RangeMember, now: Instant = instantFromMs(Date.now())): string | undefined {
  const { kind, expiresAt, sendCount } = member;
  // Memberships have no term to show, and neither does an invitation without an expiry.
  if (kind !== 'invitation' || expiresAt === undefined) return undefined;
  // An invitation whose expiry equals `now` already reads as expired.
  const until = `${expiresAt > now ? 'Действует до' : 'Истекло'} ${shortDayAtTimeText(expiresAt, 'phone')}`;
  // A count of 0 or 1 adds nothing; 3 adds '· отправлено 3 раза'.
  return sendCount < 2 ? until : `${until} · отправлено ${sendCount} ${plural(sendCount, 'раз', 'раза', 'раз')}`;
}
