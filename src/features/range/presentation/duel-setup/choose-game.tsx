/*
 * Leads from the games on sale to the setup of a new duel. A sheet gives back one profile, and a
 * page then opens with that profile and the same controllers. One filter decides both whether the
 * sheet opens at all and which games it lists.
 */
import { openPage, openSheet, showSnack } from '@/core/ui';
import type { GameProfilesController } from '@/features/games/application/game-profiles-controller';
import type { GameProfile } from '@/features/games/domain';
import { useGamesForSale } from '@/features/games/presentation/games-for-sale';
import { ProfilePicker, type ProfilePickerProps } from '@/features/games/presentation/profile-picker';
import type { DuelControllers } from '../duel-controllers';
import { RangeDuelSetupScreen } from '../duel-setup-screen';

/** From the games to a new duel: first its game, then its two boards. */
export async function chooseGame(duels: DuelControllers, isShown: () => boolean): Promise<void> {
  if (duelsOf(duels.gameProfiles).length === 0) {
    showSnack('Включите «Дуэль» хотя бы у одной игры в настройках.');
    return;
  }
  const profile = await openSheet<GameProfile>((close) => <DuelPicker games={duels.gameProfiles} onPick={close} />);
  // Asked after the sheet has closed, since the caller may have gone while it was open. Closing it
  // without a pick leaves `profile` undefined, and then no page opens either.
  if (profile && isShown()) await openPage(() => <RangeDuelSetupScreen {...duels} profile={profile} />);
}

const duelsOf = ({ forSale }: GameProfilesController) => forSale.filter(({ isDuel }) => isDuel);

interface DuelPickerProps extends Pick<ProfilePickerProps, 'onPick'> {
  readonly games: GameProfilesController;
}

/**
 * Filters again on each render, so the list follows what the hook returns and may differ from the
 * one checked before the sheet opened.
 */
function DuelPicker({ games, onPick }: DuelPickerProps) {
  return (
    <ProfilePicker
      purpose="choose"
      profiles={duelsOf(useGamesForSale(games))}
      defaultProfileId={games.defaultProfile?.id}
      subtitle="Два привода и мишени выберете на следующем шаге"
      label="ИГРЫ"
      onPick={onPick}
    />
  );
}
