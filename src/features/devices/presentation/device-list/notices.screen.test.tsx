/*
 * Renders the notices in a real browser on hand-made lists and checks what an operator sees and
 * can press. A helper builds resolutions for boards that are held elsewhere, another draws them
 * with only those fields of the list that a test sets. The store of hidden notices belongs to its
 * module and not to a rendering, so what the first test hides is still hidden after the screen is
 * unmounted and drawn again.
 */
import { ThemeProvider } from '@mui/material/styles';
import { expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ChangeNotifier } from '@/core/state';
import { AppTheme } from '@/core/theme/app-theme';
import { type Instant, instantFromMs } from '@/core/time/instant';
import {
  RangeDeviceBindingResolution,
  type RangeDeviceBindingState,
  RangeDeviceReference,
  RangeDeviceResolution,
} from '@/features/range/domain';
import type { DeviceList } from './device-list';
import { Notices } from './notices';

/**
 * Only the serial number and the state vary. A notice that comes back for the same board can
 * therefore owe it to the state alone.
 */
function heldElsewhere(serialNumber: string, state: RangeDeviceBindingState): RangeDeviceResolution {
  return new RangeDeviceResolution({
    reference: new RangeDeviceReference(serialNumber),
    device: undefined,
    binding: new RangeDeviceBindingResolution({
      state,
      canBind: false,
      canMove: false,
      autoBindAllowed: false,
      currentLocation: undefined,
    }),
    suggestedDisplayName: undefined,
  });
}

async function showNotices(
  pendingDeviceResolutions: readonly RangeDeviceResolution[],
  { fleet = {}, isOffline = false, startsEndSoonAt = undefined as Instant | undefined } = {},
) {
  // The cast silences the compiler about everything left out here. If the component begins to read
  // another field, add it, or the tests see undefined.
  const list = {
    laneGames: { startsEndSoonAt },
    fleet: { devices: [], ...fleet },
    operations: Object.assign(new ChangeNotifier(), { isOffline, pendingDeviceResolutions }),
  } as unknown as DeviceList;
  return render(
    <ThemeProvider theme={AppTheme.dark}>
      <Notices list={list} />
    </ThemeProvider>,
  );
}

it('a notice of a board of others that was hidden comes again only with news of that board', async () => {
  const notice = (serial: string) => page.getByTestId(`device-binding-attention-${serial}`);
  const other = heldElsewhere('S2', 'handoverPending');
  const screen = await showNotices([heldElsewhere('S1', 'boundOtherOrganization'), other]);
  await notice('S1').getByRole('button', { name: 'Скрыть' }).click();
  await expect.element(notice('S1')).not.toBeInTheDocument();
  await expect.element(notice('S2')).toBeVisible();

  // As when another location was open meanwhile.
  await screen.unmount();
  // The resolution of S1 is a new object with the old values, so hiding has to go by values and
  // not by identity.
  await showNotices([heldElsewhere('S1', 'boundOtherOrganization'), other]);
  await expect.element(notice('S2')).toBeVisible();
  await expect.element(notice('S1')).not.toBeInTheDocument();
  // Same board, other state: that is news, and the earlier hiding must not cover it.
  await showNotices([heldElsewhere('S1', 'handoverPending')]);
  await expect.element(notice('S1')).toBeVisible();
});

it('whoever cannot find a board reads why, and is asked again for what is missing', async () => {
  const retryScan = vi.fn(async () => {});
  // Without mayRetryScan the banner would get no handler to call.
  const fleet = { scanProblem: 'Разрешите доступ к Bluetooth', mayRetryScan: true, retryScan };
  await showNotices([], { fleet });
  await expect.element(page.getByTestId('scan-problem')).toHaveTextContent('Разрешите доступ к Bluetooth');
  await page.getByRole('button', { name: 'Повторить' }).click();
  expect(retryScan).toHaveBeenCalledTimes(1);
});

it('the last day of the starts without the server is announced', async () => {
  // Months count from zero, so 2 is March: 5 March, 9:07 local time is expected as 05.03 and
  // 09:07.
  const startsEndSoonAt = instantFromMs(new Date(2026, 2, 5, 9, 7).getTime());
  await showNotices([], { isOffline: true, startsEndSoonAt });
  const banner = page.getByTestId('offline-device-cache-banner');
  await expect.element(banner).toHaveTextContent('Без интернета игры запускаются до 05.03 в 09:07');
});
