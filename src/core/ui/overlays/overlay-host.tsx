import Box from '@mui/material/Box';
import { createContext, type ReactNode, type RefObject, useContext, useEffect, useLayoutEffect, useRef } from 'react';
import { useNotifier } from '@/core/state';
import { type Overlay, overlays } from './overlays';
import { ignoreSecondTaps } from './second-taps';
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

const baseLayer = 1100;

/**
 * The screen under all overlays. While a page covers it, neither the keyboard nor a screen reader reaches it. Sheets keep
 * both to themselves; to mark everything below as inert once more would hold up their first picture.
 */
export function UnderOverlays({ children }: { children: ReactNode }) {
  const isCovered = useNotifier(overlays).list.some(coversAll);
  return (
    <Box inert={isCovered} sx={{ display: 'contents' }}>
      {children}
    </Box>
  );
}

function coversAll({ kind, closing }: Overlay): boolean {
  return kind === 'page' && !closing;
}

interface LayerProps {
  readonly overlay: Overlay;
  readonly index: number;
  readonly isCovered: boolean;
}

function Layer({ overlay, index, isCovered }: LayerProps) {
  const content = overlay.render(overlay.close);
  return (
    <OverlayContext value={overlay}>
      {overlay.kind === 'sheet' ? (
        <SheetLayer isClosing={overlay.closing}>{content}</SheetLayer>
      ) : (
        <PageLayer index={index} isInert={isCovered || overlay.closing} isClosing={overlay.closing}>
          {content}
        </PageLayer>
      )}
    </OverlayContext>
  );
}

function SheetLayer({ isClosing, children }: { isClosing: boolean; children: ReactNode }) {
  useFocusAfterwards(isClosing);
  return children;
}

interface PageLayerProps {
  readonly index: number;
  readonly isInert: boolean;
  readonly isClosing: boolean;
  readonly children: ReactNode;
}

function PageLayer({ index, isInert, isClosing, children }: PageLayerProps) {
  const page = useRef<HTMLDivElement>(null);
  useFocusWithin(page, isClosing);
  return (
    <Box
      ref={page}
      tabIndex={-1}
      inert={isInert}
      sx={{
        position: 'fixed',
        inset: 0,
        zIndex: baseLayer + index,
        bgcolor: 'background.default',
        overflow: 'auto',
        outline: 'none',
        opacity: isClosing ? 0 : 1,
        transition: 'opacity 150ms',
      }}
    >
      {children}
    </Box>
  );
}

/** The keyboard goes on in the new page, and afterwards where it was before. */
function useFocusWithin(page: RefObject<HTMLElement | null>, isClosing: boolean): void {
  useFocusAfterwards(isClosing);
  useLayoutEffect(() => {
    if (!page.current?.contains(document.activeElement)) page.current?.focus({ preventScroll: true });
  }, [page]);
}

/** Nothing moves for it: the finger may already be on its way to another lane. */
function useFocusAfterwards(isClosing: boolean): void {
  const before = useRef<Element>(null);
  useLayoutEffect(() => {
    before.current ??= document.activeElement;
  }, []);
  useEffect(() => {
    if (isClosing && before.current instanceof HTMLElement) before.current.focus({ preventScroll: true });
  }, [isClosing]);
}

/** Draws everything that lies over the present screen. Stands once, at the root. */
export function OverlayHost() {
  const { list } = useNotifier(overlays);
  useEffect(ignoreSecondTaps, []);
  return (
    <>
      {list.map((overlay, index) => (
        <Layer key={overlay.id} overlay={overlay} index={index} isCovered={list.slice(index + 1).some(coversAll)} />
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
