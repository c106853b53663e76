import type { GameProfile } from '../domain';
import { ProfilePicker, type ProfilePickerProps } from './profile-picker';

/** The default game first: it is the one most customers ask for. */
function orderedProfiles(profiles: readonly GameProfile[], defaultProfileId: string): readonly GameProfile[] {
  const first = profiles.find(({ id }) => id === defaultProfileId);
  return first ? [first, ...profiles.filter((profile) => profile !== first)] : profiles;
}

export interface GamePickerSheetProps extends Pick<ProfilePickerProps, 'profiles' | 'subtitle' | 'onPick'> {
  readonly defaultProfileId: string;
}

/** Picks the game that a board starts. It starts nothing itself. */
export function GamePickerSheet({ profiles, defaultProfileId, ...props }: GamePickerSheetProps) {
  const ordered = orderedProfiles(profiles, defaultProfileId);
  return <ProfilePicker purpose="start" profiles={ordered} defaultProfileId={defaultProfileId} {...props} />;
}
