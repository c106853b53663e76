/*
 * Draws one game as a card with two separate targets: the large surface chooses it as the default,
 * and the pencil opens it for editing. The card keeps no state; the owner says whether the game is
 * the default, whether its choice is under way and whether choosing is allowed now. The inner
 * parts show the same game at different depth: an icon for its state, its facts as small labels,
 * and a footer that tells what a tap or Play does.
 */
import ArrowForwardIcon from '@mui/icons-material/ArrowForward';
import EditIcon from '@mui/icons-material/Edit';
import PlayArrowIcon from '@mui/icons-material/PlayArrow';
import SportsEsportsIcon from '@mui/icons-material/SportsEsports';
import StarIcon from '@mui/icons-material/Star';
import StarBorderIcon from '@mui/icons-material/StarBorder';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { count, limitLabel, shotsWord } from '@/core/text';
import { surfaces } from '@/core/theme/app-theme';
import type { GameProfile } from '../domain';
import { GameBadge, GameName } from './game-labels';

interface GameProfileCardProps {
  readonly profile: GameProfile;
  /**
   * When false, a note that the price has not been received replaces `priceLabel`, both on the
   * card and in the spoken text.
   */
  readonly hasPrice: boolean;
  readonly isDefault: boolean;
  /** This game is being made the default one. */
  readonly isChoosing: boolean;
  /**
   * Applies to the large surface only; the pencil works even while a choice is under way.
   */
  readonly canChoose: boolean;
  readonly onChoose: () => void;
  readonly onEdit: () => void;
}

/** One game; a tap makes it the default one. */
export function GameProfileCard({ profile, isDefault, canChoose, onEdit, ...props }: GameProfileCardProps) {
  const { id, name, summary } = profile;
  const priceLabel = props.hasPrice ? profile.priceLabel : 'Цена ещё не получена';
  // An `aria-label` replaces the button's content for screen readers, so all that matters on the
  // card has to be in this one string, joined as sentences.
  const spoken = [name, summary, priceLabel, isDefault ? 'Игра по умолчанию' : 'Выбрать по умолчанию'].join('. ');
  // The pencil lies over the card as a sibling of the large button, not inside it: buttons must
  // not be nested, and a tap on the pencil would also reach `onChoose`. The right padding of the
  // heading row keeps the name clear of it.
  return (
    <Box
      data-testid={`game-preset-card-${id}`}
      sx={{
        position: 'relative',
        display: 'flex',
        borderRadius: 1,
        border: 1,
        borderColor: isDefault ? 'primary.main' : 'divider',
        bgcolor: 'background.paper',
      }}
    >
      <ButtonBase
        data-testid={`set-default-game-${id}`}
        aria-label={spoken}
        aria-pressed={isDefault}
        disabled={isDefault || !canChoose}
        onClick={props.onChoose}
        sx={{
          flex: 1,
          minWidth: 0,
          p: 2,
          gap: 1.5,
          flexDirection: 'column',
          alignItems: 'stretch',
          justifyContent: 'flex-start',
          textAlign: 'left',
          borderRadius: 1,
          '&:active': { bgcolor: surfaces.soft },
        }}
      >
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, pr: 6, minHeight: 48 }}>
          <LeadingIcon isDefault={isDefault} isChoosing={props.isChoosing} />
          <Box sx={{ minWidth: 0 }}>
            <GameName name={name} />
            {isDefault && <GameBadge testId={`default-game-indicator-${id}`} text="ОСНОВНАЯ" />}
          </Box>
        </Box>
        <Facts profile={profile} priceLabel={priceLabel} />
        <Footer isDefault={isDefault} isDuel={profile.isDuel} />
      </ButtonBase>
      <Tooltip title={`Изменить ${name}`}>
        <IconButton
          data-testid={`edit-game-${id}`}
          aria-label={`Изменить ${name}`}
          onClick={onEdit}
          sx={{ position: 'absolute', top: 12, right: 8, width: 56, height: 56 }}
        >
          <EditIcon />
        </IconButton>
      </Tooltip>
    </Box>
  );
}

/**
 * The spinner takes the icon's place in a box of fixed size, so nothing moves when a choice begins
 * or ends. It inherits the box's text colour.
 */
function LeadingIcon({ isDefault, isChoosing }: Pick<GameProfileCardProps, 'isDefault' | 'isChoosing'>) {
  const Icon = isDefault ? StarIcon : SportsEsportsIcon;
  return (
    <Box
      sx={{
        flex: 'none',
        width: 48,
        height: 48,
        display: 'grid',
        placeItems: 'center',
        borderRadius: 0.75,
        color: isDefault ? 'primary.contrastText' : 'text.secondary',
        bgcolor: isDefault ? 'primary.main' : surfaces.soft,
      }}
    >
      {isChoosing ? <CircularProgress size={22} color="inherit" /> : <Icon />}
    </Box>
  );
}

function Facts({ profile, priceLabel }: { profile: GameProfile; priceLabel: string }) {
  // Undefined stands for no limit, so both are compared with it and get a label of their own in
  // that case. Duel and single-fire labels appear only when they apply; the price is shown for
  // every game.
  const { id, shots, timeSeconds } = profile;
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 0.75 }}>
      <Fact text={shots === undefined ? 'Без лимита выстрелов' : count(shots, ...shotsWord)} />
      <Fact text={timeSeconds === undefined ? 'Без лимита времени' : limitLabel(timeSeconds)} />
      {profile.isDuel && <Fact testId={`game-duel-${id}`} text="Дуэль" highlighted />}
      {profile.semiAutomaticOnly && <Fact testId={`game-semi-only-${id}`} text="Только одиночка" highlighted />}
      <Fact testId={`game-price-${id}`} text={priceLabel} highlighted />
    </Box>
  );
}

/**
 * The maximum width keeps a long text from pushing the label beyond the card.
 */
function Fact({ testId, text, highlighted }: { testId?: string; text: string; highlighted?: boolean }) {
  return (
    <Typography
      component="span"
      variant="body2"
      data-testid={testId}
      sx={{
        px: 1,
        py: 0.5,
        maxWidth: '100%',
        borderRadius: 0.5,
        color: highlighted ? 'primary.main' : 'text.primary',
        bgcolor: highlighted ? surfaces.chosen : surfaces.soft,
      }}
    >
      {text}
    </Typography>
  );
}

/**
 * The automatic top margin pushes the footer to the lower edge, so the footers of cards stretched
 * to one height line up even when their facts take a different number of lines.
 */
function Footer({ isDefault, isDuel }: { isDefault: boolean; isDuel: boolean }) {
  const Icon = isDefault ? PlayArrowIcon : StarBorderIcon;
  // Shown for the default game only. Other cards say that a tap makes them the main one, and add
  // an arrow.
  const startedByPlay = isDuel ? 'При Play выберите второй привод' : 'Запускается коротким нажатием Play';
  return (
    <Box
      sx={{
        mt: 'auto',
        pt: 1.25,
        borderTop: 1,
        borderColor: 'divider',
        display: 'flex',
        alignItems: 'center',
        gap: 1,
        color: isDefault ? 'primary.main' : 'text.secondary',
      }}
    >
      <Icon fontSize="small" />
      <Typography variant="body2" sx={{ flex: 1 }}>
        {isDefault ? startedByPlay : 'Сделать основной игрой'}
      </Typography>
      {!isDefault && <ArrowForwardIcon fontSize="small" />}
    </Box>
  );
}
