/*
 * Opens the camera over the whole window and hands back the text of the first QR code that parses
 * as a handover claim. The scanner is a sheet whose close function travels down as onFound, so
 * finding a code and closing the sheet are one step. Codes that do not parse only change the
 * message under the frame, and the search goes on. The camera belongs to one effect, which also
 * closes it on unmount.
 */
import Box from '@mui/material/Box';
import Dialog from '@mui/material/Dialog';
import Typography from '@mui/material/Typography';
import { useEffect, useRef, useState } from 'react';
import { FormatError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { openSheet, Page, useLayer, useOverlay, usePlatform } from '@/core/ui';
import { RangeDeviceHandoverClaim } from '@/features/range/domain';

/**
 * Used both for the frame drawn on screen and for the size passed to the camera, so the two stay
 * equal.
 */
const windowPx = 260;

/** Reads the previous owner's QR code: its text, or nothing when the operator went back. */
export function scanDeviceClaim(): Promise<string | undefined> {
  return openSheet<string>((close) => <DeviceClaimScanner onFound={close} />);
}

/** A dialog over the whole window: a plain page over the dialog that opened it would lose the focus to that one. */
function DeviceClaimScanner({ onFound }: { onFound: (payload: string) => void }) {
  // The dialog follows the overlay's closing state instead of keeping its own. Without an overlay
  // it simply stays open.
  const overlay = useOverlay();
  const layer = useLayer();
  return (
    <Dialog
      fullScreen
      aria-label="QR передачи"
      open={!overlay?.closing}
      onClose={() => overlay?.close()}
      disableRestoreFocus
      sx={{ zIndex: layer }}
    >
      <Page testId="device-claim-qr-scanner" title="QR передачи">
        <ClaimCamera onFound={onFound} />
      </Page>
    </Dialog>
  );
}

function ClaimCamera({ onFound }: { onFound: (payload: string) => void }) {
  const view = useRef<HTMLVideoElement>(null);
  const problem = useClaimCodes(view, onFound);
  return (
    <Box sx={{ position: 'relative', height: '100%', overflow: 'hidden', bgcolor: 'black' }}>
      <Box
        component="video"
        ref={view}
        muted
        playsInline
        sx={{ width: '100%', height: '100%', objectFit: 'cover', display: 'block' }}
      />
      <Box
        sx={{
          position: 'absolute',
          inset: 0,
          m: 'auto',
          width: windowPx,
          height: windowPx,
          border: 3,
          borderColor: 'primary.main',
          borderRadius: 1,
          pointerEvents: 'none',
        }}
      />
      <Typography
        aria-live="polite"
        sx={{
          position: 'absolute',
          left: 16,
          right: 16,
          bottom: 'calc(24px + env(safe-area-inset-bottom))',
          maxWidth: 420,
          mx: 'auto',
          p: 1.5,
          borderRadius: 1,
          textAlign: 'center',
          bgcolor: 'rgba(0, 0, 0, 0.72)',
          color: problem ? 'warning.main' : 'text.primary',
        }}
      >
        {problem ?? 'Поместите QR-код передачи внутрь рамки'}
      </Typography>
    </Box>
  );
}

/** Looks until the first code of a handover. Gives what is wrong with the last code, or with the camera. */
function useClaimCodes(view: React.RefObject<HTMLVideoElement | null>, onFound: (payload: string) => void) {
  const { qr } = usePlatform();
  const [problem, setProblem] = useState<string>();
  // Holds the newest onFound, which may be a new function on each render. Were it a dependency of
  // the camera effect instead, every such render would close and reopen the camera.
  const found = useRef(onFound);
  useEffect(() => {
    found.current = onFound;
  });
  useEffect(() => {
    if (!view.current) return;
    // Turns false on the first good code and on unmount. From then on codes and camera errors that
    // arrive late are ignored, so onFound is called at most once per opened camera.
    let isLooking = true;
    const look = (codes: readonly (string | null)[]) => {
      // For null, a foreign code and two valid ones, the null is skipped and the foreign code sets
      // the problem. The first valid code clears it and is reported, and the second is passed
      // over.
      for (const code of codes) {
        if (!isLooking || code === null) continue;
        const fault = claimFault(code);
        setProblem(fault);
        if (fault !== undefined) continue;
        isLooking = false;
        found.current(code);
      }
    };
    const camera = qr.open(view.current, windowPx, look);
    // Failing to open is not fatal: the message sends the operator back to typing the data by
    // hand. After unmount there is nobody to tell, so it is not even logged.
    camera.catch((error) => {
      if (!isLooking) return;
      logFailure('open the camera', error);
      setProblem('Камера недоступна. Разрешите доступ к ней или введите данные вручную.');
    });
    return () => {
      isLooking = false;
      // Opening may still be under way at unmount, so closing waits for the promise; otherwise a
      // camera that opened late would stay on. The second handler is empty because the failure is
      // handled above, and without it this chain would end in an unhandled rejection.
      camera.then(
        ({ close }) => close(),
        () => undefined,
      );
    };
  }, [qr, view]);
  return problem;
}

/**
 * Parses only to see whether it throws; the token is dropped and the caller passes on the raw
 * payload. A FormatError becomes the text the operator reads, so its message must suit them. Other
 * errors are thrown on rather than shown as a bad code.
 */
function claimFault(code: string): string | undefined {
  try {
    RangeDeviceHandoverClaim.claimTokenFromQrPayload(code);
    return undefined;
  } catch (error) {
    if (error instanceof FormatError) return error.message;
    throw error;
  }
}
