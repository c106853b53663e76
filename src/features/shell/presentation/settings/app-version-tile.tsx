/*
 * Draws one settings tile in two parts: a wide button that shows the installed or available
 * version and opens the version history, and a narrow cell that starts a check for updates. Both
 * parts read the same update controller, so a forced check comes back to the tile as a changed
 * `state` or `availableRelease`. The state of the app's own files is read separately from the
 * platform and adds a warning line whatever the update state is.
 */
import ChevronRightIcon from '@mui/icons-material/ChevronRight';
import RefreshIcon from '@mui/icons-material/Refresh';
import SystemUpdateIcon from '@mui/icons-material/SystemUpdate';
import VerifiedIcon from '@mui/icons-material/Verified';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { colours, twoLines } from '@/core/theme/app-theme';
import { usePlatform } from '@/core/ui';
import type { RangeAppUpdateController, RangeAppUpdateState } from '@/core/update/app-update-controller';
import type { OwnFilesState } from '@/platform/ports';
import { showRangeAppVersionHistorySheet } from '../update/update-sheets';

/**
 * Appended straight to the installed version, so each non-empty word brings its own " · ": a
 * version shown as 1.4 reads "1.4 · актуальная" when current. The two empty words leave the
 * version bare. The Record type makes the compiler ask for a word when a new state is added.
 */
const stateWords: Readonly<Record<RangeAppUpdateState, string>> = {
  idle: '',
  updateAvailable: '',
  checking: ' · проверяем…',
  current: ' · актуальная',
  noPublishedRelease: ' · первая публикация',
  unavailable: ' · проверим позже',
};

/** Otherwise nobody would learn it before a day without the internet. */
const fileWords: Readonly<Record<OwnFilesState, string>> = {
  kept: '',
  loading: 'Загружаем файлы: без интернета пульт пока не запустится',
  incomplete: 'Загружены не все файлы: без интернета пульт не запустится',
};

/** Which version of the console runs here, and whether there is a newer one. */
export function AppVersionSettingsTile({ updates: controller }: { updates: RangeAppUpdateController }) {
  // What is drawn comes from the hook's result, while the two click handlers call the controller
  // itself.
  const updates = useNotifier(controller);
  // The two values are used independently. A release sets the text, colour and icon; the state
  // sets the suffix and the spinner. With a release already known and a check running, the tile
  // still says "Доступна …" and the spinner turns beside it.
  const { availableRelease, state } = updates;
  // Any state but `kept` draws a line with role="status", which screen readers announce when it
  // changes.
  const files = useNotifier(usePlatform().ownFiles).state;
  const colour = availableRelease ? colours.accent : colours.lime;
  const Icon = availableRelease ? SystemUpdateIcon : VerifiedIcon;
  return (
    <Box sx={{ display: 'flex', borderRadius: 1, border: 1, borderColor: colour, bgcolor: 'background.paper' }}>
      <ButtonBase
        data-testid="app-version-settings"
        onClick={() => unawaited(showRangeAppVersionHistorySheet(controller), 'show the version history')}
        sx={{ flex: 1, minWidth: 0, minHeight: 68, py: 1.25, pl: 2, gap: 1.75, textAlign: 'left', borderRadius: 1 }}
      >
        <Icon sx={{ color: colour }} />
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Typography sx={{ fontWeight: 700 }} noWrap>
            Версия приложения
          </Typography>
          <Typography variant="body2" color="textSecondary" sx={twoLines}>
            {availableRelease
              ? `Доступна ${availableRelease.displayVersion}`
              : updates.installedDisplayVersion + stateWords[state]}
          </Typography>
          {files !== 'kept' && (
            <Typography variant="body2" color="warning" role="status">
              {fileWords[files]}
            </Typography>
          )}
        </Box>
        <ChevronRightIcon sx={{ color: 'text.secondary' }} />
      </ButtonBase>
      <Box sx={{ width: 48, display: 'grid', placeItems: 'center' }}>
        {state === 'checking' ? (
          <CircularProgress size={20} aria-label="Проверяем обновления" />
        ) : (
          <Tooltip title="Проверить обновления">
            <IconButton
              data-testid="app-version-refresh"
              aria-label="Проверить обновления"
              onClick={() => unawaited(controller.check({ force: true }), 'check for updates')}
            >
              <RefreshIcon />
            </IconButton>
          </Tooltip>
        )}
      </Box>
    </Box>
  );
}
