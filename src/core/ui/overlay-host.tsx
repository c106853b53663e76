import Box from '@mui/material/Box';
import { createContext, useContext, useEffect } from 'react';
import { useNotifier } from '@/core/state';
import { type Overlay, overlays } from './overlays';
import { SnackHost } from './snack';

const OverlayContext = createContext<Overlay | undefined>(undefined);

/** The sheet or page that the component stands in. */
export function useOverlay(): Overlay | undefined {
  return useContext(OverlayContext);
}

/** Keeps the surrounding sheet or page open while `locked`. */
export function useOverlayLock(locked: boolean): void {
  const id = useOverlay()?.id;
  useEffect(() => {
    if (id === undefined || !locked) return;
    overlays.setLocked(id, true);
    return () => overlays.setLocked(id, false);
  }, [id, locked]);
}

export const baseLayer = 1100;

function Layer({ overlay, index }: { overlay: Overlay; index: number }) {
  const content = overlay.render(overlay.close);
  return (
    <OverlayContext value={overlay}>
      {overlay.kind === 'sheet' ? (
        content
      ) : (
        <Box
          sx={{
            position: 'fixed',
            inset: 0,
            zIndex: baseLayer + index,
            bgcolor: 'background.default',
            overflow: 'auto',
            opacity: overlay.closing ? 0 : 1,
            transition: 'opacity 150ms',
          }}
        >
          {content}
        </Box>
      )}
    </OverlayContext>
  );
}

/** Draws everything that lies over the present screen. Stands once, at the root. */
export function OverlayHost() {
  const { list } = useNotifier(overlays);
  return (
    <>
      {list.map((overlay, index) => (
        <Layer key={overlay.id} overlay={overlay} index={index} />
      ))}
      <SnackHost />
    </>
  );
}

/** Sheets are drawn above the pages that opened them. */
export function useLayer(): number {
  const { list } = useNotifier(overlays);
  const overlay = useOverlay();
  return baseLayer + list.findIndex((entry) => entry.id === overlay?.id);
}
