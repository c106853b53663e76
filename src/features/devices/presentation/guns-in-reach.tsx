/*
 * Lets the operator stop guns from screens where the usual console is not available. Both exported
 * components listen to the fleet and draw the same Gun row, which works out the gun's state from
 * its snapshot and sends the stop to the fleet. LiveGuns lists only live guns that are not played
 * elsewhere, while GunsWithoutStorage lists every device the fleet knows. No list is kept here:
 * rows come, change and go with the fleet's notifications.
 */
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { useNotifier } from '@/core/state';
import { operatorText, ProgressButton, showSnack } from '@/core/ui';
import type { MultiKeloFleetController } from '../application/fleet-controller';
import { isConfirmedZero, type KeloDeviceSnapshot } from '../domain';

/**
 * "unknown" means that neither a block nor a live game is established. It is not treated as
 * stopped: the row still offers the Stop button.
 */
type GunState = 'live' | 'blocked' | 'unknown';

const stateTexts: Readonly<Record<GunState, string>> = {
  live: 'Может стрелять',
  blocked: 'Заблокировано',
  unknown: 'Проверяем…',
};

/**
 * Above every page that stands in place of a location: a gun of this console that is live has its Stop there. Not at
 * once: mostly the location opens, and goes on with the game.
 */
export function LiveGuns({ fleet }: { readonly fleet: MultiKeloFleetController }) {
  // Runs again on each notification of the fleet, so a gun leaves the list as soon as its snapshot
  // stops counting as live.
  const live = useNotifier(fleet).devices.filter((gun) => !gun.playedElsewhere && stateOf(gun) === 'live');
  if (live.length === 0) return null;
  return (
    <Box component="section" aria-label="Оружие в игре" sx={{ ...column, ...appearing, p: 2, pb: 0 }}>
      <Typography role="alert" sx={{ fontWeight: 700, color: 'error.main' }}>
        Оружие осталось в игре. Пока точка не открыта, остановите его здесь.
      </Typography>
      {live.map((gun) => (
        <Gun key={gun.id} gun={gun} fleet={fleet} />
      ))}
    </Box>
  );
}

const column = { maxWidth: 560, mx: 'auto', display: 'flex', flexDirection: 'column', gap: 2 } as const;

/**
 * The animation has no duration, only a delay of two seconds. Filling backwards applies the "from"
 * frame during that delay, so the section is hidden and takes no room, then appears at once.
 * Without "backwards" it would show immediately. The delay starts anew whenever the section is
 * mounted again.
 */
const appearing = {
  animation: 'live-guns 0s 2s backwards',
  '@keyframes live-guns': { from: { visibility: 'hidden', position: 'absolute' } },
} as const;

/** Stands in place of the whole console while the tablet's storage does not answer. */
export function GunsWithoutStorage({ fleet }: { readonly fleet: MultiKeloFleetController }) {
  // A scan problem is shown even when guns are listed. Without one, the searching text appears
  // only while the list is empty.
  const { devices, scanProblem } = useNotifier(fleet);
  return (
    <Box component="main" sx={{ height: '100dvh', overflowY: 'auto', px: 2 }}>
      <Box sx={{ ...column, py: 3 }}>
        <Typography variant="h2" component="h1">
          Память планшета не отвечает
        </Typography>
        <Typography>
          Пульт откроется, как только она ответит. Если ждать приходится долго, перезагрузите планшет. Оружие, которое
          осталось в игре, остановите здесь.
        </Typography>
        {devices.map((gun) => (
          <Gun key={gun.id} gun={gun} fleet={fleet} />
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

interface GunProps {
  readonly gun: KeloDeviceSnapshot;
  readonly fleet: MultiKeloFleetController;
}

/**
 * Stop stays on the row while a request runs, even if the snapshot already says "blocked";
 * otherwise the button would vanish before its busy state ended.
 */
function Gun({ gun, fleet }: GunProps) {
  const [isStopping, setStopping] = useState(false);
  const state = stateOf(gun);
  const name = gun.serialNumber ?? gun.name;
  const press = async () => {
    setStopping(true);
    try {
      // A gun played elsewhere needs its own call, and the choice is made from the snapshot at the
      // time of the press. The success message waits for the call, so a rejected one goes straight
      // to the error.
      await (gun.playedElsewhere ? fleet.stopElsewhere(gun.id) : fleet.stopGame(gun.id));
      showSnack(`Оружие заблокировано: ${name}`);
    } catch (error) {
      showSnack(operatorText(error, 'Не удалось остановить оружие. Попробуйте ещё раз.'), { tone: 'error' });
    } finally {
      // Runs after a failure too, so the operator can press again.
      setStopping(false);
    }
  };
  return (
    <Box
      data-testid={`gun-${gun.serialNumber ?? gun.id}`}
      sx={{ display: 'flex', alignItems: 'center', gap: 2, p: 1.5, borderRadius: 1, bgcolor: 'background.paper' }}
    >
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography sx={{ fontWeight: 700, overflowWrap: 'anywhere' }}>
          {gun.laneNumber === undefined ? name : `Рубеж ${gun.laneNumber} · ${name}`}
        </Typography>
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
 * The order decides. For a gun played elsewhere only its pause counts, and the local fields are
 * not consulted. For the others a confirmed zero outweighs limits still present in the snapshot: a
 * gun with limits and a confirmed zero is "blocked", the same gun without the confirmation is
 * "live".
 */
function stateOf(gun: KeloDeviceSnapshot): GunState {
  if (gun.playedElsewhere) return gun.pausedElsewhere ? 'blocked' : 'live';
  if (isConfirmedZero(gun)) return 'blocked';
  return gun.limits || gun.requiresSafetyStop ? 'live' : 'unknown';
}
