/*
 * Shows two sheets about the versions of the console: the offer of a newer build and the list of
 * published ones. Each exported function opens its sheet through openSheet and returns a promise.
 * The offer passes its answer back through onAnswer and starts no download itself, so acting on a
 * true is left to the caller. The history only displays what the update controller holds and has
 * no answer to give.
 */
import ArrowForwardIcon from '@mui/icons-material/ArrowForward';
import DownloadIcon from '@mui/icons-material/Download';
import SystemUpdateIcon from '@mui/icons-material/SystemUpdate';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { smallPrint, surfaces } from '@/core/theme/app-theme';
import { openSheet, Sheet } from '@/core/ui';
import type { RangeAppUpdateController } from '@/core/update/app-update-controller';
import type { RangeAppRelease } from '@/core/update/release-catalog';
import type { UpdateOffer } from '@/core/update/update-offers';

/** Asks whether to get a newer build of the console; undefined when the question was put aside. */
export function showRangeAppUpdateSheet(offer: UpdateOffer): Promise<boolean | undefined> {
  // It comes as soon as the console is ready, which may be just before its screen appears.
  return openSheet<boolean>((answer) => <UpdateSheet {...offer} onAnswer={answer} />, { lastsWith: 'console' });
}

/**
 * Resolves when the sheet is gone. The type void leaves nothing to pass on, so callers can wait
 * for the closing but learn nothing from it.
 */
export async function showRangeAppVersionHistorySheet(updates: RangeAppUpdateController): Promise<void> {
  await openSheet<void>(() => <VersionHistorySheet updates={updates} />);
}

interface UpdateSheetProps extends UpdateOffer {
  /**
   * Called with true for the update and with false for the button "Позже". A sheet put aside
   * without either button does not come through here, which is why the exported function may also
   * yield undefined.
   */
  readonly onAnswer: (wanted: boolean) => void;
}

/**
 * Waiting games add a warning but do not disable the update, so the decision stays with the person
 * at the tablet. An offer without a description leaves out the whole block about changes.
 */
function UpdateSheet({ updates, release, hasWaitingGames, onAnswer }: UpdateSheetProps) {
  // The buttons lie in two nested boxes because a container query measures an ancestor: the outer
  // box is the container and the inner one changes its direction. A long description scrolls
  // within 180 pixels, and pre-line keeps its line breaks.
  return (
    <Sheet
      testId="app-update-sheet"
      icon={<SystemUpdateIcon color="primary" />}
      title="Доступна новая версия"
      subtitle={`Kelo Range ${release.displayVersion}`}
      maxHeight={0.88}
      footer={
        <Box sx={{ containerType: 'inline-size' }}>
          <Box sx={answers}>
            <Button variant="outlined" onClick={() => onAnswer(false)}>
              Позже
            </Button>
            <Button variant="contained" startIcon={<DownloadIcon />} onClick={() => onAnswer(true)}>
              Обновить
            </Button>
          </Box>
        </Box>
      }
    >
      <Stack spacing={2}>
        <Stack direction="row" spacing={1} sx={{ ...box, alignItems: 'center', justifyContent: 'space-between' }}>
          <VersionValue caption="Установлена" value={updates.installedDisplayVersion} />
          <ArrowForwardIcon color="primary" />
          <VersionValue caption="Доступна" value={release.displayVersion} atEnd />
        </Stack>
        {hasWaitingGames && (
          <Typography color="warning">
            Сервер ещё не получил все игры с этого планшета. В заново установленном приложении их не будет: сначала
            дождитесь связи с сервером.
          </Typography>
        )}
        {release.description && (
          <Box>
            <Typography variant="caption" color="textSecondary">
              Что изменилось
            </Typography>
            <Box sx={{ ...box, maxHeight: 180, overflowY: 'auto', whiteSpace: 'pre-line' }}>{release.description}</Box>
          </Box>
        )}
      </Stack>
    </Sheet>
  );
}

/**
 * The frame shared by the blocks of both sheets. It is spread first where it is used, so that keys
 * after it can override it, as the highlighted release does with its border and background.
 */
const box = { p: 1.5, borderRadius: 1, border: 1, borderColor: 'divider', bgcolor: surfaces.faint } as const;

/** Side by side; where that is too narrow the update stands on top. */
const answers = {
  display: 'flex',
  gap: 1,
  '& > *': { flex: 1 },
  '@container (max-width: 349px)': { flexDirection: 'column-reverse' },
} as const;

/**
 * A long version breaks at any character and the box may shrink below its content, so two long
 * values still fit on one row with the arrow between them.
 */
function VersionValue({ caption, value, atEnd = false }: { caption: string; value: string; atEnd?: boolean }) {
  return (
    <Box sx={{ minWidth: 0, textAlign: atEnd ? 'end' : 'start' }}>
      <Typography variant="caption" color="textSecondary">
        {caption}
      </Typography>
      <Typography sx={{ fontWeight: 700, overflowWrap: 'anywhere' }}>{value}</Typography>
    </Box>
  );
}

function VersionHistorySheet({ updates }: { updates: RangeAppUpdateController }) {
  const { releases, installedBuildNumber, installedDisplayVersion } = updates;
  // Being installed wins over being the newest. With builds 12, 11 and 10 listed and 11 installed,
  // the badges are "актуальная", "установлена" and none; with 12 installed, the first card says
  // "установлена" and the others carry nothing. The first entry counts as the newest, so this
  // relies on the order of releases.
  const badgeOf = ({ buildNumber }: RangeAppRelease, at: number) => {
    if (buildNumber === installedBuildNumber) return 'установлена';
    return at === 0 ? 'актуальная' : undefined;
  };
  // The display version is the React key, so it has to be unique within the list. An empty list
  // gets a sentence of its own in place of cards.
  return (
    <Sheet
      testId="app-version-history-sheet"
      title="Версии Kelo Range"
      subtitle={`Установлена ${installedDisplayVersion}`}
      maxHeight={0.82}
    >
      <Stack spacing={1}>
        {releases.length === 0 && <Box sx={box}>Опубликованных версий пока нет.</Box>}
        {releases.map((release, at) => (
          <ReleaseCard key={release.displayVersion} release={release} badge={badgeOf(release, at)} isFirst={at === 0} />
        ))}
      </Stack>
    </Sheet>
  );
}

interface ReleaseCardProps {
  readonly release: RangeAppRelease;
  readonly badge: string | undefined;
  /**
   * Kept apart from the badge because the first card is highlighted whatever its badge says, also
   * when it is the installed one.
   */
  readonly isFirst: boolean;
}

function ReleaseCard({ release, badge, isFirst }: ReleaseCardProps) {
  return (
    <Box sx={{ ...box, ...(isFirst && { borderColor: 'primary.main', bgcolor: surfaces.chosen }) }}>
      <Stack direction="row" spacing={1} sx={{ alignItems: 'center', justifyContent: 'space-between' }}>
        <Typography sx={{ fontWeight: 700 }}>{release.displayVersion}</Typography>
        {badge && (
          <Typography
            component="span"
            sx={{
              px: 1,
              borderRadius: 5,
              bgcolor: surfaces.chosen,
              color: 'primary.main',
              fontSize: smallPrint(12),
              fontWeight: 700,
            }}
          >
            {badge}
          </Typography>
        )}
      </Stack>
      {release.description && (
        <Typography variant="body2" color="textSecondary" sx={{ mt: 0.5, whiteSpace: 'pre-line' }}>
          {release.description}
        </Typography>
      )}
    </Box>
  );
}
