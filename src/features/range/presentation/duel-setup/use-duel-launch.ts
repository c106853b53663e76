import { useState } from 'react';
import { RangeApiException } from '@/core/api';
import { ArgumentError, FormatError, StateError } from '@/core/errors';
import { unawaited } from '@/core/log';
import { useAlive, useOverlay, useOverlayLock } from '@/core/ui';
import type { GameProfile } from '@/features/games/domain';
import { launchDuel } from './launch-duel';
import { type DuelSetup, firstParticipants, toggled } from './participants';

/** The choice of the boards and the start with them. */
export function useDuelLaunch(setup: DuelSetup, profile: GameProfile) {
  const page = useOverlay();
  const alive = useAlive();
  const [chosen, setChosen] = useState(() => firstParticipants(setup));
  const [error, setError] = useState<string>();
  const [isLaunching, setLaunching] = useState(false);
  // Until the duel holds its boards, the list would sell them a second time.
  useOverlayLock(isLaunching && !setup.orchestrator.hasActiveGame);

  const toggle = (deviceId: string) => {
    setChosen(toggled(chosen, deviceId, setup.firstDeviceId));
    setError(undefined);
  };
  const start = async () => {
    setError(undefined);
    setLaunching(true);
    try {
      await launchDuel(setup, profile, chosen);
      if (alive()) page?.close(true);
    } catch (failure) {
      if (alive()) setLaunching(false);
      if (!isRefusal(failure)) throw failure;
      if (alive()) setError(failure.message);
    }
  };
  return { chosen, error, isLaunching, toggle, launch: () => unawaited(start(), 'start a duel') };
}

/** Of everything else the orchestrator tells in its own words. */
function isRefusal(error: unknown): error is Error {
  return [RangeApiException, StateError, FormatError, ArgumentError].some((kind) => error instanceof kind);
}
