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
  private nextId = 1;

  show(text: string, options: SnackOptions): () => void {
    const id = this.nextId++;
    this.current = { ...options, id, text };
    this.notify();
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

export function SnackHost() {
  const { current } = useNotifier(state);
  // The buttons of a sheet are at its lower edge.
  const isOverSheet = useNotifier(overlays).list.findLast(({ closing }) => !closing)?.kind === 'sheet';
  if (!current) return null;
  const hide = () => state.hide(current.id);
  const { action, ms = 4000 } = current;
  return (
    <Snackbar
      key={current.id}
      open
      autoHideDuration={ms === 0 ? null : ms}
      onClose={(_, reason) => reason !== 'clickaway' && hide()}
      disableWindowBlurListener
      anchorOrigin={{ vertical: isOverSheet ? 'top' : 'bottom', horizontal: 'center' }}
      // Taps go through it to the buttons that it covers.
      sx={{ zIndex: 2000, mb: 'env(safe-area-inset-bottom)', pointerEvents: 'none' }}
    >
      <Alert
        data-testid="snack"
        severity={current.tone ?? 'info'}
        icon={current.icon}
        variant="filled"
        sx={{
          alignItems: 'center',
          maxWidth: 560,
          boxShadow: 8,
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
