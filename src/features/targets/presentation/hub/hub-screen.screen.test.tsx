/*
 * Drives the hub's screen in a real browser against a fake hub, from the first press to what the
 * hub and the server are told. Each test sets up the fake's answers, renders through `show`, then
 * alternates between pressing buttons and publishing new hub state with `hub.show` or
 * `showTargets`. The server is a single mock, `bind`, shared by the tests and reset before each;
 * the places built upon it are kept in a module variable which the rendered screen reads.
 */
import { ThemeProvider } from '@mui/material/styles';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppTheme } from '@/core/theme/app-theme';
import { instantFromMs } from '@/core/time/instant';
import { OverlayHost, overlays } from '@/core/ui';
import type { BoardPlace } from '../../application/target-management-controller';
import type { UntoldPlaces } from '../../application/untold-places';
import { TargetFirmwareRelease, TargetHubException, TargetPlacement } from '../../hardware/domain';
import { FakeTargetHub, targetNode, targetStatus } from '../../hardware/testing/fake-target-hub';
import { placedBoard, placesOf } from '../../testing/told-places';
import { UntoldPlacesNotice } from '../equipment/untold-notice';
import { TargetHubHardwareScreen } from './hub-screen';

const bind = vi.fn<(place: BoardPlace) => Promise<void>>();
let places: UntoldPlaces;

beforeEach(() => {
  // The reset also drops recorded calls and unused one-time answers, so `told()` begins empty and
  // binding succeeds unless a test says otherwise.
  bind.mockReset().mockResolvedValue(undefined);
});
afterEach(() => {
  // The overlays are shared by the whole module: a dialog left open would otherwise still be in
  // the list when the next test begins.
  overlays.clear();
  vi.restoreAllMocks();
});

const at = (testId: string) => page.getByTestId(testId);
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * What the server was asked to bind, in order of the calls, each as address, cabinet, shelf and
 * target number.
 */
const told = () =>
  bind.mock.calls.map(([{ rs485Address, ...place }]) => [
    rs485Address,
    place.cabinetNumber,
    place.shelfNumber,
    place.targetNumber,
  ]);

/**
 * Newer than the 1.4.0 which the fake targets report, so it counts as an update.
 */
const release = new TargetFirmwareRelease({
  kind: 'target',
  hardware: 'stm32g031-stepper-v1.1',
  version: '1.5.0',
  url: 'https://range.test/1.5.0.fwpkg',
  sizeBytes: 2048,
  sha256: 'a'.repeat(64),
  channel: 'stable',
  publishedAt: undefined,
});

/**
 * Nobody plays by default; a test makes just the next question answer otherwise.
 */
const hasGames = vi.fn(() => false);

/**
 * The notice and the screen share the same `places`: a binding that fails through the screen is
 * reported by the notice, whose button repeats it. `OverlayHost` is needed for the sheets, dialogs
 * and snacks to appear at all.
 */
function Screen({ hub }: { hub: FakeTargetHub }) {
  return (
    <ThemeProvider theme={AppTheme.dark}>
      <UntoldPlacesNotice places={places} canConfigure />
      <TargetHubHardwareScreen
        controller={hub}
        access={{ canControlNow: () => true, canConfigureNow: () => true, boardFirmwareBusyNow: () => false }}
        files={{ pick: async () => null }}
        hasGamesNow={hasGames}
        places={places}
        freePlace={() => new TargetPlacement({ cabinet: 1, shelf: 1, position: 3 })}
        needsStructure={() => false}
        onOpenStructure={() => {}}
      />
      <OverlayHost />
    </ThemeProvider>
  );
}

async function show(hub: FakeTargetHub): Promise<FakeTargetHub> {
  // Must come before the render, since `Screen` reads this variable as it draws.
  places = await placesOf(hub, bind);
  await render(<Screen hub={hub} />);
  return hub;
}

it('a new target is written first and then told to the server, which alone is repeated', async () => {
  const hub = await show(new FakeTargetHub());
  hub.places.addresses.suggestFreeTargetAddress.mockReturnValue(7);
  const placed = targetNode({ address: 7, place: [2, 1, 3] });
  // The first attempt fails at the board, the second succeeds and notes the place, which is what
  // makes the server hear of it.
  hub.places.provisioning.provisionFactoryTarget
    .mockRejectedValueOnce(new TargetHubException('Новая мишень не отвечает'))
    .mockImplementation(async () => {
      await places.note(placedBoard(placed));
      hub.showTargets([placed]);
      return placed;
    });
  // The server refuses once, so the board is written while its binding stays open.
  bind.mockRejectedValueOnce(new Error('offline'));

  await button('Назначить новую плату').click();
  // Cabinet 33 is just past the upper limit of 32: the form has to refuse it before anything
  // reaches the hub.
  await at('provision-target-cabinet').fill('33');
  await at('provision-target-save').click();
  await expect.element(at('provision-target-error')).toHaveTextContent('Номер шкафа должен быть от 1 до 32');
  expect(hub.places.provisioning.provisionFactoryTarget).not.toHaveBeenCalled();
  await at('provision-target-cabinet').fill('2');
  await at('provision-target-save').click();
  await expect.element(at('provision-target-error')).toHaveTextContent('Новая мишень не отвечает');
  // A board that did not answer has no place, so the server must not have heard of one.
  expect(bind).not.toHaveBeenCalled();

  await at('provision-target-save').click();
  await expect.element(at('targets-unrecorded')).toHaveTextContent('RS-485 №7, но серверная привязка не завершена');
  // Somebody has moved it since.
  hub.showTargets([targetNode({ address: 7, place: [2, 1, 4] })]);
  // Repeating sends the place the target has now, position 4, and not the 3 that was refused.
  await button('Повторить').click();
  await expect.element(at('targets-unrecorded')).not.toBeInTheDocument();
  // One failed and one successful attempt: the repeat went to the server alone and did not write
  // the board again.
  expect(hub.places.provisioning.provisionFactoryTarget).toHaveBeenCalledTimes(2);
  expect(told()).toEqual([
    [7, 2, 1, 3],
    [7, 2, 1, 4],
  ]);
});

it('a shelf is numbered in the order in which its targets are lowered', async () => {
  const hub = await show(new FakeTargetHub([1, 2, 3].map((address) => targetNode({ address }))));
  // Stands for the targets lying down at the moment. The status mock looks into it at every read,
  // so changing the set is what lowers or raises a target.
  const lowered = new Set<number>();
  hub.targets.settings.readTargetStatus.mockImplementation(async (address) =>
    targetStatus({ raised: !lowered.has(address) }),
  );
  await button('Автоматическая нумерация мишеней').click();
  // Moves from shelf 1 to shelf 2, hence the middle number of the keys expected at the end.
  await at('target-auto-numbering-shelf-plus').click();
  await at('target-auto-numbering-start').click();
  expect(hub.places.prepareTargetsForAutoNumbering).toHaveBeenCalledWith([1, 2, 3]);

  const counted = at('target-auto-numbering-captured');
  lowered.add(3);
  await expect.element(counted).toHaveTextContent('1');
  // One unanswered status read must not end the count: target 1 is still captured by a later read.
  hub.targets.settings.readTargetStatus.mockRejectedValueOnce(new TargetHubException('Нет ответа'));
  lowered.add(1);
  await expect.element(counted).toHaveTextContent('2');

  // One that was raised again would be numbered where nobody sees it lie.
  lowered.delete(3);
  await at('target-auto-numbering-finish').click();
  await expect.element(page.getByText('Мишень RS-485 №3 должна оставаться опущенной перед записью.')).toBeVisible();
  expect(hub.places.applyAutoNumberingShelf).not.toHaveBeenCalled();
  lowered.add(3);
  await at('target-auto-numbering-finish').click();
  // Empty until the shelf is applied, so the poll below can begin before the call has happened.
  const written = () => [...(hub.places.applyAutoNumberingShelf.mock.lastCall?.[0].placements ?? [])];
  // Target 3 was lowered first and gets position 1, target 1 gets position 2. Target 2 was never
  // lowered and is not written.
  await expect
    .poll(() => written().map(([address, { key }]) => [address, key]))
    .toEqual([
      [3, '1:2:1'],
      [1, '1:2:2'],
    ]);
});

it('a target is brought to its newest firmware at once, to an older one after a yes, and never another board', async () => {
  const hub = await show(new FakeTargetHub());
  const older = new TargetFirmwareRelease({ ...release, version: '1.3.0', sha256: 'b'.repeat(64) });
  hub.firmware.offers.targetFirmwareReleases.mockReturnValue([release, older]);
  hub.firmware.offers.targetFirmwareUpdate.mockReturnValue(release);
  // Installs only what is confirmed: the mock awaits the screen's question, if there is one, and
  // takes a missing question for a no.
  hub.firmware.installFirmwareRelease.mockImplementation(
    async (_, options) => (await options?.confirmInstall?.()) ?? false,
  );
  // Has the screen drawn again, now with the answers set above.
  hub.show({});
  // Lists calls by version. A call is recorded as it begins, before its confirmation is settled.
  const installed = () => hub.firmware.installFirmwareRelease.mock.calls.map(([{ version }]) => version);
  const openFirmware = () =>
    at('hub-target-1')
      .getByRole('button', { name: /все версии прошивки/ })
      .dblClick();
  // The newest version goes ahead without a question; the older 1.3.0 below needs one more press.
  await at('hub-target-1-update').click();
  await button('Готово').click();
  await expect.element(page.getByText('Прошивка мишени обновлена и проверена')).toBeVisible();
  expect(installed()).toEqual(['1.5.0']);

  await openFirmware();
  await at('target-1-release-1.3.0').getByRole('button').click();
  await button('Установить').click();
  await expect.poll(installed).toEqual(['1.5.0', '1.3.0']);

  await openFirmware();
  await expect.element(at('target-1-release-1.5.0').getByRole('button')).toBeEnabled();
  // Another board now answers, with a different uid. The open sheet belongs to the former one, so
  // its releases vanish and the choice of a file is closed.
  hub.showTargets([targetNode({ uid: 'AB'.repeat(12) })]);
  await expect.element(at('target-1-release-1.5.0')).not.toBeInTheDocument();
  await expect.element(at('target-1-firmware-file')).toBeDisabled();
});

it('new firmware is offered once, installed on all after a yes, and a failure stays to be read', async () => {
  const hub = await show(new FakeTargetHub([1, 2].map((address) => targetNode({ address }))));
  hub.firmware.offers.targetFirmwareUpdate.mockReturnValue(release);
  // Someone plays at the first question only, so the offer is held back now and comes with the
  // next change of the hub.
  hasGames.mockReturnValueOnce(true);
  hub.show({ offers: { checkedAt: instantFromMs(1) } });
  // Waits until the screen has really asked. Checking the empty overlays sooner would pass without
  // proving anything.
  await expect.poll(() => hasGames.mock.settledResults.at(-1)?.value).toBe(true);
  expect(overlays.list).toEqual([]);
  hub.show({});
  // The text of neighbouring elements is joined without a space, hence `№1-1-2Текущая`.
  await expect.element(at('firmware-updates')).toHaveTextContent('Мишень №1-1-2Текущая 1.4.0 → доступна 1.5.0');
  hub.show({ targets: { busyAddress: 1 } });
  await expect.element(button('Обновить все')).toBeDisabled();
  hub.show({ targets: { busyAddress: undefined } });

  // Receives the promise's `reject`. The executor runs at once, so `fail` is ready before the
  // install begins, and the first target hangs until it is called.
  let fail = (_: Error) => {};
  hub.firmware.installFirmwareRelease.mockReturnValueOnce(
    new Promise((_, reject) => {
      fail = reject;
    }),
  );
  await button('Обновить все').click();
  await expect.element(at('firmware-batch')).toHaveTextContent('Устройство 1 из 2');
  // The fraction says 50% and the stage text 45%: the dialog is expected to show the figure from
  // the text.
  hub.show({ firmware: { transfer: { fraction: 0.5, stage: 'Передача firmware · 45%' } } });
  await expect.element(at('firmware-batch')).toHaveTextContent('Передача на устройство45%');
  hub.show({ firmware: { transfer: undefined } });
  await expect.element(at('firmware-updates')).not.toBeInTheDocument();
  // The second target waits for the first, which is still hanging.
  expect(hub.firmware.installFirmwareRelease).toHaveBeenCalledTimes(1);

  // The console is of use meanwhile.
  await button('Свернуть').click();
  await expect.element(at('firmware-batch')).not.toBeInTheDocument();
  // Fails while the dialog is folded away, so the card on the screen has to carry the news.
  fail(new TargetHubException('Нет ответа'));
  await expect.element(at('firmware-batch-card')).toHaveTextContent('Завершено с ошибками');
  await at('firmware-batch-card').click();
  await expect.element(at('firmware-batch-failures')).toHaveTextContent('Мишень №1-1-1: Нет ответа');
  // The failure of the first target did not stop the batch: the second was installed.
  await expect.element(at('firmware-batch')).toHaveTextContent('Мишени1 из 2');
  await button('Закрыть').click();
  await expect.element(at('firmware-batch')).not.toBeInTheDocument();
  await expect.element(at('firmware-batch-card')).not.toBeInTheDocument();
  // The release is still on offer, yet another change of the hub must not bring the dialog back.
  hub.show({});
  expect(overlays.list).toEqual([]);
  await expect.element(page.getByText('обновлены и проверены')).not.toBeInTheDocument();
});
