/*
 * Gives the operator a bare page for stopping guns while the rest of the console cannot open. The
 * page listens to the fleet and draws a row for each device it reports. A row derives its state
 * from the snapshot and calls the stop function handed to it, which here is the fleet's takeOver.
 * Success changes nothing by itself: the row shows "blocked" only once a new snapshot says so.
 */
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { useNotifier } from '@/core/state';
import { operatorText, ProgressButton, showSnack } from '@/core/ui';
import type { MultiKeloFleetController } from '../application/fleet-controller';
import { isConfirmedZero, type KeloDeviceSnapshot } from '../domain';

/**
 * Only "blocked" removes the Stop button; a gun whose state is "unknown" can still be stopped.
 */
type GunState = 'live' | 'blocked' | 'unknown';

const stateTexts: Readonly<Record<GunState, string>> = {
  live: 'Может стрелять',
  blocked: 'Заблокировано',
  unknown: 'Проверяем…',
};

/** Stands in place of the whole console while the tablet's storage does not answer. */
export function GunsWithoutStorage({ fleet }: { readonly fleet: MultiKeloFleetController }) {
  // Guns and a scan problem can be on the page together. The searching text is the fallback for an
  // empty list with no problem reported.
  const { devices, scanProblem } = useNotifier(fleet);
  return (
    <Box component="main" sx={{ height: '100dvh', overflowY: 'auto', px: 2 }}>
      <Box sx={{ maxWidth: 560, mx: 'auto', py: 3, display: 'flex', flexDirection: 'column', gap: 2 }}>
        <Typography variant="h2" component="h1">
          Память планшета не отвечает
        </Typography>
        <Typography>
          Пульт откроется, как только она ответит. Если ждать приходится долго, перезагрузите планшет. Оружие, которое
          осталось в игре, остановите здесь.
        </Typography>
        {devices.map((gun) => (
          <Gun key={gun.id} gun={gun} stop={() => fleet.takeOver(gun.id)} />
        ))}
        {(scanProblem ?? devices.length === 0) && (
          <Typography role="status" color="textSecondary">
            {scanProblem ?? 'Ищем оружие…'}
          </Typography>
        )}
      </Box>
    </Box>
  );
}

/**
 * The row knows nothing of the fleet, only a stop function whose result it ignores. What matters
 * is whether the promise is fulfilled or rejected.
 */
function Gun({ gun, stop }: { readonly gun: KeloDeviceSnapshot; readonly stop: () => Promise<unknown> }) {
  const [isStopping, setStopping] = useState(false);
  const state = stateOf(gun);
  const press = async () => {
    // Set before the call so that the button turns busy at once. It also keeps the button in place
    // if the gun becomes "blocked" while the call is still running.
    setStopping(true);
    try {
      await stop();
    } catch (error) {
      showSnack(operatorText(error, 'Не удалось остановить оружие. Попробуйте ещё раз.'), { tone: 'error' });
    } finally {
      // Clears the busy state after success and failure alike, so a failed stop can be tried
      // again.
      setStopping(false);
    }
  };
  return (
    <Box
      data-testid={`gun-${gun.serialNumber ?? gun.id}`}
      sx={{ display: 'flex', alignItems: 'center', gap: 2, p: 1.5, borderRadius: 1, bgcolor: 'background.paper' }}
    >
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography sx={{ fontWeight: 700, overflowWrap: 'anywhere' }}>{gun.serialNumber ?? gun.name}</Typography>
        <Typography variant="body2" color={state === 'live' ? 'error' : 'textSecondary'}>
          {stateTexts[state]}
        </Typography>
      </Box>
      {(state !== 'blocked' || isStopping) && (
        <ProgressButton color="error" label="Остановить" busyLabel="Стоп…" busy={isStopping} onClick={press} />
      )}
    </Box>
  );
}

/**
 * Checked from the surest fact down. When the gun is played elsewhere, its pause alone decides.
 * Next, a confirmed zero means "blocked" even if limits are still set. After that either limits or
 * a required safety stop is enough for "live", and with neither the state stays "unknown".
 */
function stateOf(gun: KeloDeviceSnapshot): GunState {
  if (gun.playedElsewhere) return gun.pausedElsewhere ? 'blocked' : 'live';
  if (isConfirmedZero(gun)) return 'blocked';
  return gun.limits || gun.requiresSafetyStop ? 'live' : 'unknown';
}
