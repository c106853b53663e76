import { useState } from 'react';
import { RangeApiException } from '@/core/api';
import { ArgumentError, FormatError, StateError } from '@/core/errors';
import { unawaited } from '@/core/log';
import { showSnack, useAlive, useOverlay, useOverlayLock } from '@/core/ui';
import type { GameProfile } from '@/features/games/domain';
import { StartCalledOff } from '../../application/game/start/start-refusals';
import { launchDuel } from './launch-duel';
import { type DuelSetup, firstParticipants, toggled } from './participants';

/** The choice of the boards and the start with them. */
export function useDuelLaunch(setup: DuelSetup, profile: GameProfile) {
  const page = useOverlay();
  const alive = useAlive();
  const [chosen, setChosen] = useState(() => firstParticipants(setup));
  const [failure, setFailure] = useState<Error>();
  const [isLaunching, setLaunching] = useState(false);
  // Until the duel holds its boards, the list would sell them a second time.
  useOverlayLock(isLaunching && !setup.orchestrator.hasActiveGame);

  const toggle = (deviceId: string) => {
    setChosen(toggled(chosen, deviceId, setup.firstDeviceId));
    setFailure(undefined);
  };
  const start = async () => {
    setFailure(undefined);
    setLaunching(true);
    try {
      await launchDuel(setup, profile, chosen);
      if (alive()) page?.close(true);
    } catch (error) {
      if (alive()) setLaunching(false);
      if (!isRefusal(error)) throw error;
      if (alive()) setFailure(error);
      // Whoever has called it off from a card has read that there.
      else if (!(error instanceof StartCalledOff)) showSnack(error.message, { tone: 'error' });
    }
  };
  return { chosen, failure, isLaunching, toggle, launch: () => unawaited(start(), 'start a duel') };
}

/** Of everything else the orchestrator tells in its own words. */
function isRefusal(error: unknown): error is Error {
  return [RangeApiException, StateError, FormatError, ArgumentError].some((kind) => error instanceof kind);
}
