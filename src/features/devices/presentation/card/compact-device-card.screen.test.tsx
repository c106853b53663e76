/*
 * Draws whole cards in a real browser, because heights and cut texts exist only after layout. One
 * test compares the heights of cards in different states and taps a message that is too long; the
 * other checks that the console's own messages fit on a phone's width. The two fonts are loaded
 * for real, since the widths of the texts depend on them.
 */
import '@fontsource/martian-mono/700.css';
import '@fontsource/pt-mono/400.css';
import Box from '@mui/material/Box';
import CssBaseline from '@mui/material/CssBaseline';
import { ThemeProvider } from '@mui/material/styles';
import { expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppTheme } from '@/core/theme/app-theme';
import { instantFromUs } from '@/core/time/instant';
import { SnackHost } from '@/core/ui';
import { KeloDeviceSnapshot, type KeloDeviceSnapshotFields } from '@/features/devices/domain';
import { bleId } from '@/platform/ports';
import type { CompactDeviceCardProps } from './card-inputs';
import { CompactDeviceCard } from './compact-device-card';
import { hasMore } from './status-strip';

const action = () => {};
const seen = instantFromUs(0);
/**
 * Too long for the line on purpose: the tap below has to bring up the rest.
 */
const refusal = 'Запуск не выполнен · Сначала остановите плату и дождитесь подтверждения лимитов 0/0. Повторите позже.';

type Lane = readonly [Partial<KeloDeviceSnapshotFields>, Omit<CompactDeviceCardProps, 'device'>];

/**
 * Different contents for the same space: buttons, progress, alarms and long texts. A new kind of
 * status belongs here too.
 */
const lanes: readonly Lane[] = [
  [{}, {}],
  [{ limits: { shots: 254, timeSeconds: 254 } }, { gameRunning: true }],
  [{ firmwareUpdate: { phase: 'available' } }, { gamePaused: true, onStop: action }],
  [{}, { gameRunning: true, correctionProgress: 0.5, correctionSecondsLeft: 15, onEditLimits: action }],
  [{ phase: 'reconnectWaiting' }, { awaitingHardwareRecovery: true }],
  [{ firmwareUpdate: { phase: 'transferring', progress: 0.5 } }, {}],
  [{ statusText: 'Плата сопряжена с другим телефоном. Сбросьте сопряжение на плате' }, { onRetryPairing: action }],
  [{}, { notice: { tone: 'error', message: refusal } }],
];

/**
 * The card is a size container, so this width decides its layout, not the window's. SnackHost has
 * to be in the tree for a tapped message to appear.
 */
const show = (cards: readonly Lane[], width: number) =>
  render(
    <ThemeProvider theme={AppTheme.dark}>
      <CssBaseline />
      <Box sx={{ width }}>
        {cards.map(([fields, props], lane) => {
          const id = bleId(String(lane));
          // A lane's fields come last and override these. Limits are not among the defaults, so
          // they are unknown unless the lane sets them.
          const device = {
            id,
            name: 'Kelo 1',
            phase: 'ready',
            firstSeenAt: seen,
            lastSeenAt: seen,
            ...fields,
          } as const;
          return <CompactDeviceCard key={id} device={new KeloDeviceSnapshot(device)} {...props} />;
        })}
      </Box>
      <SnackHost />
    </ThemeProvider>,
  );

it('no card moves the buttons below it, whatever it has to say, and a tap tells what had no room', async () => {
  const { container } = await show(lanes, 344);
  const heights = [...container.querySelectorAll('article')].map(({ offsetHeight }) => offsetHeight);
  // Mapping over the lanes also checks the count: a card that was not drawn makes the lists differ
  // in length.
  expect(heights).toEqual(lanes.map(() => heights[0]));

  await page.getByText(refusal).click();
  await expect.element(page.getByTestId('snack')).toHaveTextContent(refusal);
});

const away = { phase: 'reconnectWaiting', limits: { shots: 9, timeSeconds: 60 } } as const;
const blocked = { limits: { shots: 0, timeSeconds: 0 }, limitsSafetyCapability: 'verifiedReadback' } as const;

/**
 * In `{ ...away, ...blocked }` the order matters: the board stays out of reach, but its limits
 * become 0/0. The other way round it would have 9 shots again.
 */
const longest: readonly Lane[] = [
  [away, { awaitsStop: true }],
  [{ ...away, ...blocked }, { awaitsStop: true }],
  [away, { awaitingHardwareRecovery: true }],
  [away, { awaitingHardwareRecovery: true, pendingAction: 'starting' }],
  [away, { awaitingHardwareRecovery: true, mayNeedChoice: true }],
  [{ ...blocked, sourceShotCapability: 'error' }, { awaitingHardwareRecovery: true }],
  [blocked, { awaitingHardwareRecovery: true, gameError: 'Память планшета заполнена. Освободите место.' }],
  [away, { pendingAction: 'stopping', stopDelay: 'lasts' }],
  [blocked, { pendingAction: 'stopping', stopDelay: 'hangs' }],
  [blocked, { gameRunning: true, correctionProgress: 0.5, correctionSecondsLeft: 15, onEditLimits: action }],
  [
    { playedElsewhere: true, pausedElsewhere: true },
    { awaitingHardwareRecovery: true, onTakeOver: action },
  ],
  [{ limitsSafetyCapability: 'unavailable' }, { onFirmwareUpdates: action }],
  [
    { ...blocked, firmwareUpdate: { phase: 'available' } },
    { gamePaused: true, onStop: action },
  ],
];

it('whatever the console itself has to say of a lane is read whole on a phone', async () => {
  const { container } = await show(longest, 396);
  // Measured before the font is there, the texts would have the widths of a fallback font.
  await document.fonts.load('12px "PT Mono"');
  const texts = [...container.querySelectorAll<HTMLElement>('[data-testid=lane-inline-status-text]')];
  // Without this check a missing text would go unnoticed, as an empty list has nothing cut in it.
  expect(texts).toHaveLength(longest.length);
  const cut = texts.map(({ parentElement }) => parentElement).filter((text) => text && hasMore(text));
  // Comparing the words and not a count makes a failure name the messages that did not fit.
  expect(cut.map((text) => text?.textContent)).toEqual([]);
});
