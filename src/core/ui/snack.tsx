/*
 * Keeps one short notice for the whole app and draws it at the top of the screen. Code anywhere
 * calls the show function, which puts the text into a module-level notifier; the host component
 * listens to that notifier and renders whatever is current. There is no queue: a new notice takes
 * the place of the old one, and numbered ids keep late hide calls from touching a successor.
 */
import Alert from '@mui/material/Alert';
import Button from '@mui/material/Button';
import Snackbar from '@mui/material/Snackbar';
import type { ReactElement } from 'react';
import { ChangeNotifier, useNotifier } from '@/core/state';
import type { NoticeTone } from '@/core/theme/app-theme';
import { overlays } from './overlays';

export interface SnackOptions {
  readonly tone?: NoticeTone;
  readonly icon?: ReactElement;
  readonly action?: { readonly label: string; readonly run: () => void; readonly testId?: string };
  /** 0: stays until it is used or replaced. */
  readonly ms?: number;
}

interface Snack extends SnackOptions {
  readonly id: number;
  readonly text: string;
}

class SnackState extends ChangeNotifier {
  current: Snack | undefined;
  /**
   * Counts up and is not reused, so an id names one notice for the life of the page.
   */
  private nextId = 1;

  show(text: string, options: SnackOptions): () => void {
    const id = this.nextId++;
    this.current = { ...options, id, text };
    this.notify();
    // Bound to this id: if notice 1 was replaced by notice 2, calling the function of notice 1
    // does nothing.
    return () => this.hide(id);
  }

  hide(id: number): void {
    if (this.current?.id !== id) return;
    this.current = undefined;
    this.notify();
  }
}

const state = new SnackState();

/** Replaces the present notice. Gives a function that takes it away again. */
export function showSnack(text: string, options: SnackOptions = {}): () => void {
  return state.show(text, options);
}

/**
 * Over the bar at the top, where the logo or a title stands: nothing is pressed there. The corners stay free, they hold
 * the way back, a page's action and the cross of a sheet.
 */
export function SnackHost() {
  const { current } = useNotifier(state);
  // Overlays that are already closing count as gone, and an empty list gives true as well.
  const isOverShell = useNotifier(overlays).list.every(({ closing }) => closing);
  if (!current) return null;
  const hide = () => state.hide(current.id);
  // Without a time the notice leaves after 4 seconds; 0 becomes null below, which switches the
  // timer off.
  const { action, ms = 4000 } = current;
  // Over an open overlay 8 px would cover the corner controls, so the notice is narrowed to 56 px
  // on each side there. Over the shell it is the other way round: 8 px apply once no overlay is
  // open.
  const side = isOverShell ? 8 : 56;
  return (
    <Snackbar
      key={current.id}
      open
      autoHideDuration={ms === 0 ? null : ms}
      onClose={(_, reason) => reason !== 'clickaway' && hide()}
      disableWindowBlurListener
      anchorOrigin={{ vertical: 'top', horizontal: 'center' }}
      sx={{
        top: { xs: 'env(safe-area-inset-top)', sm: 'env(safe-area-inset-top)' },
        left: { xs: side, sm: side },
        right: { xs: side, sm: side },
        minHeight: 58,
        transform: { xs: 'none', sm: 'none' },
        zIndex: 2000,
        pointerEvents: 'none',
      }}
    >
      <Alert
        data-testid="snack"
        severity={current.tone ?? 'info'}
        icon={current.icon}
        variant="filled"
        sx={{
          alignItems: 'center',
          maxWidth: 760,
          px: 1.5,
          py: 0.25,
          fontSize: 13,
          lineHeight: 1.25,
          whiteSpace: 'pre-line',
          border: 1,
          borderColor: 'divider',
          '& .MuiAlert-icon, & .MuiAlert-message, & .MuiAlert-action': { py: 0.25 },
          ...(current.tone === 'error'
            ? { bgcolor: 'error.main', color: 'error.contrastText' }
            : { bgcolor: 'background.paper', color: 'text.primary' }),
        }}
        action={
          action && (
            <Button
              size="small"
              data-testid={action.testId}
              sx={{ pointerEvents: 'auto' }}
              onClick={() => {
                // Hidden first, so the notice is gone even if the action throws.
                hide();
                action.run();
              }}
            >
              {action.label}
            </Button>
          )
        }
      >
        {current.text}
      </Alert>
    </Snackbar>
  );
}
