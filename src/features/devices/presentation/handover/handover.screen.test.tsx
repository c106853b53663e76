/*
 * Drives the accept-handover dialog in a browser, with a mock in place of the server call and a
 * simulated platform whose QR scanner the tests feed. Every test opens the dialog, queues the
 * answers of accept and checks both what the operator sees and what the dialog's promise gives:
 * the device after success, undefined when a refusal is closed.
 */
import { ThemeProvider } from '@mui/material/styles';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { RangeApiException } from '@/core/api';
import { AppTheme } from '@/core/theme/app-theme';
import { OverlayHost, overlays, PlatformContext } from '@/core/ui';
import type { RangeDeviceHandoverClaim, RangeDeviceRecord } from '@/features/range/domain';
import { createMemoryPlatform, type MemoryPlatform } from '@/platform/sim/memory';
import { showAcceptDeviceHandoverDialog } from './accept-handover-dialog';

let platform: MemoryPlatform;
const accept = vi.fn<(claim: RangeDeviceHandoverClaim) => Promise<RangeDeviceRecord>>();
const device = { id: 'dev_8' } as RangeDeviceRecord;

beforeEach(async () => {
  // The mock is shared by the whole file, so calls and queued answers of an earlier test must be
  // dropped here.
  accept.mockReset();
  platform = createMemoryPlatform();
  await render(
    <ThemeProvider theme={AppTheme.dark}>
      <PlatformContext value={platform}>
        <OverlayHost />
      </PlatformContext>
    </ThemeProvider>,
  );
});
afterEach(() => {
  overlays.clear();
  vi.restoreAllMocks();
});

const at = (testId: string) => page.getByTestId(testId);
const submit = () => at('accept-device-handover-submit');
const open = () => showAcceptDeviceHandoverDialog({ accept, serialNumber: 'PLX-0008', displayName: 'Kelo 8' });
const refuse = (code: string, details?: object) =>
  accept.mockRejectedValueOnce(new RangeApiException({ code, message: 'Неверный код.', details }));

async function fill(handoverId: string, claimCode: string): Promise<void> {
  await userEvent.fill(at('claim-handover-id'), handoverId);
  await userEvent.fill(at('claim-code'), claimCode);
}

it('the new owner types the code, corrects it, and nothing closes the dialog while the server decides', async () => {
  const accepted = open();
  // Both faults show at once: the ID lacks its prefix and the code has 11 characters without its
  // hyphens.
  await fill('8', 'abcd-efgh-123');
  await submit().click();
  await expect.element(page.getByText('Введите ID передачи вида dho_…')).toBeVisible();
  await expect.element(page.getByText('Введите 12 символов кода')).toBeVisible();
  expect(accept).not.toHaveBeenCalled();

  refuse('handover_code_invalid', { remaining_attempts: 2 });
  // The spaces around the ID are gone in the claim checked below; the code's field itself drops
  // the underscore and what exceeds 14 characters.
  await fill(' dho_1 ', 'abcd-efgh_-1234-5');
  await expect.element(at('claim-code')).toHaveValue('abcd-efgh-1234');
  await submit().click();
  await expect.element(at('accept-device-handover-error')).toHaveTextContent('Неверный код. Осталось попыток: 2.');

  // The promise executor runs at once, so decide holds the real resolver before the click, and the
  // answer stays pending until the test calls it.
  let decide = (_: RangeDeviceRecord) => {};
  accept.mockReturnValueOnce(
    new Promise((resolve) => {
      decide = resolve;
    }),
  );
  await submit().click();
  await expect.element(submit()).toBeDisabled();
  // Back, Escape and a click outside are tried while the answer is pending; had one closed the
  // dialog, accepted would not give the device.
  overlays.back();
  await userEvent.keyboard('{Escape}');
  await userEvent.click(document.body, { position: { x: 5, y: 5 }, force: true });
  decide(device);
  expect(await accepted).toBe(device);
  expect(accept.mock.lastCall?.[0].toJson()).toMatchObject({
    handover_id: 'dho_1',
    claim_code: 'abcd-efgh-1234',
    serial_number: 'PLX-0008',
    display_name: 'Kelo 8',
  });
});

it('after a final refusal only the way out is left', async () => {
  const accepted = open();
  refuse('handover_locked');
  await fill('dho_1', 'abcdefgh1234');
  await submit().click();
  await expect.element(at('accept-device-handover-error')).toHaveTextContent('Передача заблокирована');
  await expect.element(at('claim-code')).toBeDisabled();
  await expect.element(at('scan-device-claim-qr')).toBeDisabled();
  await expect.element(submit()).toHaveTextContent('Закрыть');
  // The same button now closes the dialog, so accept keeps its single call.
  await submit().click();
  expect(await accepted).toBeUndefined();
  expect(accept).toHaveBeenCalledTimes(1);
});

it("the previous owner's QR code is enough, and other codes are explained", async () => {
  accept.mockResolvedValueOnce(device);
  const accepted = open();
  await at('scan-device-claim-qr').click();
  await expect.element(page.getByText('Поместите QR-код передачи внутрь рамки')).toBeVisible();
  // The scanner stays open after a foreign code or an empty token, which lets the next code be
  // read without a new tap. The last one also shows that the scheme is accepted in capitals.
  platform.qr.show('https://example.org');
  await expect.element(page.getByText('QR-код не относится к передаче Kelo.')).toBeVisible();
  platform.qr.show('kelo-range://device-claim?v=1&token=');
  await expect.element(page.getByText('QR-код не содержит токен передачи.')).toBeVisible();
  platform.qr.show('KELO-RANGE://device-claim?v=1&token=abc');
  expect(await accepted).toBe(device);
  expect(accept.mock.lastCall?.[0].toJson()).toMatchObject({ claim_token: 'abc', display_name: 'Kelo 8' });
});
