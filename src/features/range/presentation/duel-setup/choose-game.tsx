import { openPage, openSheet, showSnack } from '@/core/ui';
import type { GameProfile } from '@/features/games/domain';
import { ProfilePicker } from '@/features/games/presentation/profile-picker';
import type { DuelControllers } from '../duel-controllers';
import { RangeDuelSetupScreen } from '../duel-setup-screen';

/** From the games to a new duel: first its game, then its two boards. */
export async function chooseGame(duels: DuelControllers, isShown: () => boolean): Promise<void> {
  const { forSale, defaultProfile } = duels.gameProfiles;
  const duelProfiles = forSale.filter(({ isDuel }) => isDuel);
  if (duelProfiles.length === 0) {
    showSnack('Включите «Дуэль» хотя бы у одной игры в настройках.');
    return;
  }
  const profile = await openSheet<GameProfile>((close) => (
    <ProfilePicker
      purpose="choose"
      profiles={duelProfiles}
      defaultProfileId={defaultProfile?.id}
      subtitle="Два привода и мишени выберете на следующем шаге"
      label="ИГРЫ"
      onPick={close}
    />
  ));
  if (profile && isShown()) await openPage(() => <RangeDuelSetupScreen {...duels} profile={profile} />);
}
