import type { NoticeTone } from '@/core/theme/app-theme';
import type { KeloDeviceSnapshot, KeloLimitsSnapshot } from '@/features/devices/domain';

/** A game command of a lane that is under way. */
export type CompactGameAction = 'starting' | 'stopping' | 'resuming';
/** A stop that takes longer than most, and one that takes longer than any link explains. */
export type StopDelay = 'lasts' | 'hangs';
/** A short-lived message inside a board's card. */
export interface CompactDeviceNotice {
  readonly message: string;
  readonly tone: NoticeTone;
}

type Action = (() => void) | undefined;

/** Everything a card shows, and what can be done from it. An action that is missing cannot be taken now. */
export interface CompactDeviceCardProps {
  readonly device: KeloDeviceSnapshot;
  readonly gameRunning?: boolean;
  readonly gamePaused?: boolean;
  readonly gameBusy?: boolean;
  readonly pendingAction?: CompactGameAction;
  readonly stopDelay?: StopDelay;
  /** Its game ends together with another lane's. */
  readonly inDuel?: boolean;
  /** Nobody shoots yet: whoever sees somebody at the targets calls the start off. */
  readonly countingDown?: boolean;
  readonly gameError?: string;
  /** The lane's game waits for its board to come back and be verified. */
  readonly awaitingHardwareRecovery?: boolean;
  /** It may be one of those that have not told yet which they are. */
  readonly isLookedFor?: boolean;
  /** Not heard since the console's start: a browser may have forgotten that it was chosen. */
  readonly mayNeedChoice?: boolean;
  /** The game is just finding out what its boards have. */
  readonly recoveryRuns?: boolean;
  /** Its own board is there: the game waits for these lanes, in words. */
  readonly waitsForLanes?: string;
  /** It was stopped, and does not go on when it has what it waits for. */
  readonly endsWhenBack?: boolean;
  /** Everything was to be stopped, but nobody has reached this board since: its gun may still fire. */
  readonly awaitsStop?: boolean;
  /** What the customer has when the game goes on. The board itself stands at zero, or is away. */
  readonly leftForLater?: Pick<KeloLimitsSnapshot, 'shots' | 'timeSeconds'>;
  readonly notice?: CompactDeviceNotice;
  /** The elapsed share of the time in which a game that ran out may be corrected. */
  readonly correctionProgress?: number;
  readonly correctionSecondsLeft?: number;
  readonly maxShots?: number;
  readonly maxSeconds?: number;
  readonly limitEditBlockedReason?: string;
  readonly blockedReason?: string;
  /** Nothing starts on any lane, because all are or were to be stopped. */
  readonly allHalted?: boolean;
  /** Why the board's owner on the server keeps it out of use here. */
  readonly bindingBlockedReason?: string;
  /** He may be about to start a game. */
  readonly onFingerOnPlay?: Action;
  readonly onStartDefaultGame?: Action;
  readonly onChooseGame?: Action;
  readonly onStop?: Action;
  /** Ends the lane's game though its board may never return. */
  readonly onEndWithoutBoard?: Action;
  /** Stops the game of another console. */
  readonly onTakeOver?: Action;
  readonly onEditLimits?: Action;
  readonly onResume?: Action;
  readonly onOpenDetails?: Action;
  readonly onFirmwareUpdates?: Action;
  readonly onRetryPairing?: Action;
}
