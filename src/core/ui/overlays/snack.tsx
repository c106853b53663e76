import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import type { ReactElement } from 'react';
import { ChangeNotifier, useNotifier } from '@/core/state';
import { type NoticeTone, smallPrint } from '@/core/theme/app-theme';
import { overlays } from './overlays';

interface SnackOptions {
  readonly tone?: NoticeTone;
  readonly icon?: ReactElement;
  readonly action?: { readonly label: string; readonly run: () => void; readonly testId?: string };
  /** 0: stays until it is used or replaced. */
  readonly ms?: number;
  /** What it speaks of, a lane for example: an error goes at once when there is something newer to say about that. */
  readonly about?: string;
}

interface Snack extends SnackOptions {
  readonly id: number;
  readonly text: string;
}

const usualMs = 4000;
/** Whoever looks at the range when something fails must still find it on the screen. */
const errorMs = 12_000;

/** At most two: the last error, and below it what was said since about something else. */
class SnackState extends ChangeNotifier {
  list: readonly Snack[] = [];
  private nextId = 1;

  show(text: string, options: SnackOptions): () => void {
    const id = this.nextId++;
    const { tone, about, ms = tone === 'error' ? errorMs : usualMs } = options;
    const staysBeside = (other: Snack) => tone !== 'error' && other.tone === 'error' && other.about !== about;
    this.list = [...this.list.filter(staysBeside), { ...options, id, text }];
    if (ms > 0) setTimeout(() => this.hide(id), ms);
    this.notify();
    return () => this.hide(id);
  }

  hide(id: number): void {
    if (!this.list.some((snack) => snack.id === id)) return;
    this.list = this.list.filter((snack) => snack.id !== id);
    this.notify();
  }
}

const state = new SnackState();

/** Replaces what was shown, but for an error about something else. Gives a function that takes it away again. */
export function showSnack(text: string, options: SnackOptions = {}): () => void {
  return state.show(text, options);
}

/**
 * Over the bar at the top, where the logo or a title stands: nothing is pressed there. The corners stay free, they hold
 * the way back, a page's action and the cross of a sheet.
 */
export function SnackHost() {
  const { list } = useNotifier(state);
  const isOverShell = useNotifier(overlays).list.every(({ closing }) => closing);
  if (list.length === 0) return null;
  return (
    <Box
      data-testid="snack"
      sx={{
        position: 'fixed',
        top: 'env(safe-area-inset-top)',
        insetInline: isOverShell ? 8 : 56,
        minHeight: 58,
        display: 'flex',
        flexDirection: 'column',
        alignItems: 'center',
        justifyContent: 'center',
        gap: 0.5,
        zIndex: 2000,
        pointerEvents: 'none',
      }}
    >
      {list.map((snack) => (
        <Notice key={snack.id} snack={snack} onHide={() => state.hide(snack.id)} />
      ))}
    </Box>
  );
}

/** An error can be tapped away. Everything else lets the finger through to what lies below. */
function Notice({ snack, onHide }: { snack: Snack; onHide: () => void }) {
  const { text, tone = 'info', icon, action } = snack;
  const isError = tone === 'error';
  return (
    <Alert
      role={isError ? 'alert' : 'status'}
      severity={tone}
      icon={icon}
      variant="filled"
      onClick={isError ? onHide : undefined}
      sx={{
        alignItems: 'center',
        maxWidth: 760,
        px: 1.5,
        py: 0.25,
        fontSize: isError ? 15 : smallPrint(13),
        lineHeight: 1.25,
        whiteSpace: 'pre-line',
        overflowWrap: 'anywhere',
        border: 1,
        borderColor: 'divider',
        animation: 'notice-in 150ms',
        '@keyframes notice-in': { from: { opacity: 0, transform: 'translateY(-8px)' } },
        '& .MuiAlert-icon, & .MuiAlert-message, & .MuiAlert-action': { py: 0.25 },
        ...(isError
          ? { pointerEvents: 'auto', cursor: 'pointer', bgcolor: 'error.main', color: 'error.contrastText' }
          : { bgcolor: 'background.paper', color: 'text.primary' }),
      }}
      action={
        action && (
          <Button
            size="small"
            data-testid={action.testId}
            sx={{ pointerEvents: 'auto' }}
            onClick={() => {
              onHide();
              action.run();
            }}
          >
            {action.label}
          </Button>
        )
      }
    >
      {text}
    </Alert>
  );
}
