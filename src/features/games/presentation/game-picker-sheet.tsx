import type { GameProfilesController } from '../application/game-profiles-controller';
import { useGamesForSale } from './games-for-sale';
import { ProfilePicker, type ProfilePickerProps } from './profile-picker';

interface GamePickerSheetProps extends Pick<ProfilePickerProps, 'subtitle' | 'onPick'> {
  readonly games: GameProfilesController;
}

/** Picks the game that a board starts. It starts nothing itself. */
export function GamePickerSheet({ games, ...props }: GamePickerSheetProps) {
  const { forSale, defaultProfile } = useGamesForSale(games);
  // It is the one most customers ask for.
  const ordered = [...forSale].sort((a, b) => Number(b === defaultProfile) - Number(a === defaultProfile));
  return <ProfilePicker purpose="start" profiles={ordered} defaultProfileId={defaultProfile?.id} {...props} />;
}
