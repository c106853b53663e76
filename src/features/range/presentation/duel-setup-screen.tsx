/*
 * Lets the operator choose the two boards of a duel and start it. The chosen boards, the launch
 * and its failure live in the useDuelLaunch hook, while the state of devices and games comes from
 * the controllers, whose changes redraw the page. The list of boards turns taps into toggle calls,
 * and the launch button shows either what is missing or the start label. During the countdown a
 * clock appears and the launch button gives way to one that calls the start off.
 */
import PlayArrowIcon from '@mui/icons-material/PlayArrow';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { useNotifier } from '@/core/state';
import { Page, ProgressButton } from '@/core/ui';
import type { GameProfile } from '@/features/games/domain';
import { StartCalledOff } from '../application/game/start/start-refusals';
import type { TargetsToHit } from '../application/targets-to-hit';
import { DeviceSelector } from './duel-setup/device-selector';
import {
  byLane,
  type DuelSetup,
  deviceBlockedReason,
  launchBlockedLabel,
  launchLabel,
  type Participants,
  participantNumber,
  participantsHint,
  toggled,
} from './duel-setup/participants';
import { SharedTargetNote } from './duel-setup/shared-target-note';
import { useDuelLaunch } from './duel-setup/use-duel-launch';
import { ClockCard } from './games/clock-card';
import { CallOffButton } from './games/game-controls';

interface RangeDuelSetupScreenProps extends DuelSetup {
  readonly profile: GameProfile;
  readonly targets: TargetsToHit;
}

/** A duel before its start: the operator picks its two boards. The page closes with `true` when the duel runs. */
export function RangeDuelSetupScreen({ profile, targets, ...setup }: RangeDuelSetupScreenProps) {
  // The helpers that decide whether a board or the launch is blocked are handed the plain setup,
  // so these subscriptions are what makes their answers fresh on the page.
  useNotifier(setup.operations);
  useNotifier(setup.orchestrator);
  useNotifier(setup.fleet);
  useNotifier(setup.laneGames);
  const { chosen, failure, isLaunching, toggle, launch } = useDuelLaunch(setup, profile);
  // The orchestrator's message can repeat the failure of the launch, so it is displayed below only
  // when the texts differ.
  const { errorMessage, phase } = setup.orchestrator;
  // Until the page has gone.
  const mayBeCalledOff = phase === 'countdown' || (isLaunching && phase === 'running');
  // The block at the bottom holds one button at a time. A countdown can be called off in any case,
  // a running game only while this page's own launch has not finished. A start that was called off
  // is reported as information, not as an error.
  return (
    <Page testId="duel-setup-screen" title="Новая дуэль">
      <Box sx={{ maxWidth: 960, mx: 'auto', p: 2, pb: 0, display: 'flex', flexDirection: 'column', gap: 1.5 }}>
        <LaunchProfileCard profile={profile} />
        <ParticipantChoice setup={setup} chosen={chosen} isLaunching={isLaunching} onToggle={toggle} />
        <SharedTargetNote targets={targets} />
        <Box sx={atHand}>
          {failure && <LaunchFailure text={failure.message} isNews={failure instanceof StartCalledOff} />}
          {errorMessage && errorMessage !== failure?.message && <LaunchFailure text={errorMessage} />}
          {phase === 'countdown' && <ClockCard orchestrator={setup.orchestrator} />}
          {mayBeCalledOff ? (
            <CallOffButton orchestrator={setup.orchestrator} />
          ) : (
            <LaunchButton setup={setup} chosen={chosen} isLaunching={isLaunching} onLaunch={launch} />
          )}
        </Box>
      </Box>
    </Page>
  );
}

/** However long the list of boards is. */
const atHand = {
  position: 'sticky',
  bottom: 0,
  py: 1.5,
  display: 'flex',
  flexDirection: 'column',
  gap: 1,
  bgcolor: 'background.default',
} as const;

/**
 * The card is for reading only; its caption sends the operator to the settings for changes.
 */
function LaunchProfileCard({ profile }: { profile: GameProfile }) {
  return (
    <Box
      data-testid={`launch-game-profile-${profile.id}`}
      sx={{ p: 2, borderRadius: 1, border: 1, borderColor: 'divider', bgcolor: 'background.paper' }}
    >
      <Typography variant="caption" color="textSecondary" component="p" sx={{ fontWeight: 700 }}>
        ВЫБРАННАЯ ИГРА
      </Typography>
      <Typography variant="h3">{profile.name}</Typography>
      <Typography variant="body2">{profile.summary}</Typography>
      <Typography color="primary" sx={{ fontWeight: 700 }}>
        {profile.priceLabel}
      </Typography>
      <Typography variant="caption" color="textSecondary">
        Название и лимиты меняются в «Настройках».
      </Typography>
    </Box>
  );
}

interface ParticipantChoiceProps {
  readonly setup: DuelSetup;
  readonly chosen: Participants;
  readonly isLaunching: boolean;
  /**
   * Reports a tap by device id. The parent owns the choice, so this component keeps no state of
   * its own.
   */
  readonly onToggle: (deviceId: string) => void;
}

/**
 * Draws one selector per board, sorted by lane. The board the page was opened with is marked as
 * the first and is passed along wherever the choice or the numbering is worked out.
 */
function ParticipantChoice({ setup, chosen, isLaunching, onToggle }: ParticipantChoiceProps) {
  const { firstDeviceId, operations } = setup;
  return (
    <>
      <Box>
        <Typography variant="h3" component="h2">
          {`УЧАСТНИКИ ДУЭЛИ ${chosen.length}/2`}
        </Typography>
        <Typography variant="body2" color="textSecondary">
          {participantsHint(setup, chosen)}
        </Typography>
      </Box>
      <Box sx={{ display: 'grid', gap: 1, gridTemplateColumns: 'repeat(auto-fill, minmax(min(100%, 380px), 1fr))' }}>
        {byLane(operations.devices).map((device) => {
          // Follows from the ids in chosen alone, so a board stays selected even when it becomes
          // blocked.
          const isSelected = chosen.includes(device.id);
          // A board that is being armed is no longer ready for another game.
          const blockedReason = isLaunching && isSelected ? undefined : deviceBlockedReason(setup, device);
          // Tries the tap without applying it. The comparison is by reference, so toggled has to
          // return the same array when a tap would change nothing; a fresh copy would make each
          // board look selectable. A selected board can be taken out even if blocked, an
          // unselected one must be free, and during a launch no board can be changed.
          const changes = toggled(chosen, device.id, firstDeviceId) !== chosen;
          return (
            <DeviceSelector
              key={device.id}
              device={device}
              number={participantNumber(chosen, device.id, firstDeviceId)}
              isFirst={device.id === firstDeviceId}
              isSelected={isSelected}
              blockedReason={blockedReason}
              isSelectable={changes && !isLaunching && (isSelected || blockedReason === undefined)}
              onToggle={() => onToggle(device.id)}
            />
          );
        })}
      </Box>
    </>
  );
}

/**
 * isNews softens the look from error to info, for a start that ended because somebody called it
 * off.
 */
function LaunchFailure({ text, isNews = false }: { text: string; isNews?: boolean }) {
  return (
    <Alert severity={isNews ? 'info' : 'error'} variant="outlined">
      {text}
    </Alert>
  );
}

/**
 * Gets the whole setup because the label, the reason for blocking and the busy state are all
 * derived from it.
 */
interface LaunchButtonProps {
  readonly setup: DuelSetup;
  readonly chosen: Participants;
  readonly isLaunching: boolean;
  readonly onLaunch: () => void;
}

/**
 * Combines two separate conditions: busy covers work under way here, in the orchestrator or in the
 * operations, while disabled means that something is missing for a start.
 */
function LaunchButton({ setup, chosen, isLaunching, onLaunch }: LaunchButtonProps) {
  // The duel that is being started is no reason against itself.
  const blocked = isLaunching ? undefined : launchBlockedLabel(setup, chosen);
  // The reason for blocking takes the place of the start label. The same text is used while busy,
  // so the button keeps its wording when the launch begins.
  const label = blocked ?? launchLabel(setup);
  return (
    <ProgressButton
      testId="start-duel-button"
      label={label}
      busyLabel={label}
      icon={<PlayArrowIcon />}
      busy={isLaunching || setup.orchestrator.isBusy || setup.operations.isMutating}
      disabled={blocked !== undefined}
      onClick={onLaunch}
      // Disabled, it says what is missing.
      sx={{ minHeight: 56, '&.Mui-disabled': { color: 'text.secondary' } }}
    />
  );
}
