/*
 * Shows a list of games in a sheet and reports the one that is tapped through onPick. The purpose
 * selects the verb, the icon and the height of the sheet from one table, so the same list serves a
 * start at once and a choice that leads on. It holds no state and neither sorts nor filters: the
 * caller decides on the order, the default game and what follows a tap, closing included.
 */
import ArrowForwardIcon from '@mui/icons-material/ArrowForward';
import PlayCircleIcon from '@mui/icons-material/PlayCircle';
import SportsEsportsIcon from '@mui/icons-material/SportsEsports';
import StarIcon from '@mui/icons-material/Star';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Typography from '@mui/material/Typography';
import { smallPrint, surfaces } from '@/core/theme/app-theme';
import { EmptyCard, Sheet } from '@/core/ui';
import type { GameProfile } from '../domain';
import { GameBadge, GameName } from './game-labels';

/**
 * An entry added here is accepted as a purpose by the props at once, but the tile draws the mark
 * of anything other than start small and in the primary colour.
 */
const purposes = {
  /** The game begins with the tap. */
  start: { heights: { few: 0.56, many: 0.76 }, verb: 'Запустить', Mark: PlayCircleIcon },
  /** More is to be chosen on the next page. */
  choose: { heights: { few: 0.64, many: 0.82 }, verb: 'Выбрать', Mark: ArrowForwardIcon },
} as const;

export interface ProfilePickerProps {
  readonly purpose: keyof typeof purposes;
  /** In the order shown. */
  readonly profiles: readonly GameProfile[];
  /**
   * The tile with this id gets the star, the coloured border and the badge. Without it, or with an
   * id that is not in the list, no tile is marked.
   */
  readonly defaultProfileId?: string;
  readonly subtitle: string;
  /** Over the list. */
  readonly label?: string;
  readonly onPick: (profile: GameProfile) => void;
}

/** The sheet in which the operator picks a game for a customer. */
export function ProfilePicker({ purpose, profiles, defaultProfileId, subtitle, label, onPick }: ProfilePickerProps) {
  // Up to three games take the lower height, four or more the higher: for start, 3 games give 0.56
  // and 4 give 0.76.
  const { few, many } = purposes[purpose].heights;
  return (
    <Sheet
      testId="game-picker-sheet"
      height={profiles.length < 4 ? few : many}
      icon={<SportsEsportsIcon />}
      title="Выберите игру"
      subtitle={subtitle}
    >
      {label && (
        <Typography variant="caption" color="textSecondary" component="h3" sx={{ fontWeight: 700, mb: 1 }}>
          {label}
        </Typography>
      )}
      {profiles.length === 0 && (
        <EmptyCard icon={<SportsEsportsIcon />} title="Нет доступных игр" text="Создайте игру в Настройках" />
      )}
      <Box data-testid="game-picker-list" sx={{ display: 'flex', flexDirection: 'column', gap: 1 }}>
        {profiles.map((profile) => (
          <ProfileTile
            key={profile.id}
            profile={profile}
            isDefault={profile.id === defaultProfileId}
            purpose={purpose}
            onPick={onPick}
          />
        ))}
      </Box>
    </Sheet>
  );
}

interface ProfileTileProps extends Pick<ProfilePickerProps, 'purpose' | 'onPick'> {
  readonly profile: GameProfile;
  readonly isDefault: boolean;
}

function ProfileTile({ profile, isDefault, purpose, onPick }: ProfileTileProps) {
  // Name, summary and price are joined into the accessible name, for example "Запустить 20
  // выстрелов. 20 выстрелов • без лимита времени. 500 RUB", by which a test finds the tile.
  const { id, name, summary, priceLabel } = profile;
  // Mark is capitalised because JSX takes a lower-case name for an HTML element; the same holds
  // for Icon.
  const { verb, Mark } = purposes[purpose];
  const Icon = isDefault ? StarIcon : SportsEsportsIcon;
  return (
    <ButtonBase
      data-testid={`game-picker-item-${id}`}
      aria-label={`${verb} ${name}. ${summary}. ${priceLabel}`}
      onClick={() => onPick(profile)}
      sx={{
        p: 1.5,
        gap: 1.5,
        textAlign: 'left',
        borderRadius: 1,
        border: 1,
        borderColor: isDefault ? 'primary.main' : 'divider',
        bgcolor: surfaces.faint,
        '&:active': { filter: 'brightness(1.4)' },
      }}
    >
      <Icon sx={{ color: isDefault ? 'primary.main' : 'text.secondary' }} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
          <GameName name={name} />
          {isDefault && <GameBadge text="ПО УМОЛЧАНИЮ" />}
        </Box>
        <Typography color="textSecondary" noWrap sx={{ fontSize: smallPrint(13) }}>
          {summary}
        </Typography>
        <Typography
          data-testid={`game-picker-price-${id}`}
          color="primary"
          noWrap
          sx={{ fontSize: 18, fontWeight: 700 }}
        >
          {priceLabel}
        </Typography>
      </Box>
      {purpose === 'start' ? (
        <Mark color="success" sx={{ fontSize: 44 }} />
      ) : (
        <Mark color="primary" sx={{ fontSize: 28 }} />
      )}
    </ButtonBase>
  );
}
