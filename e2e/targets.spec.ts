/*
 * Follows technicians and an operator as they work with the targets: moving and lighting them,
 * creating a layout, numbering a shelf and installing firmware. The steps go through the page,
 * while the range fixture plays the hardware and the server. Several checks read the simulated hub
 * as well, since the page could show a state that the hardware never reached. Test ids beginning
 * with structure-target-cell name a place as cabinet, shelf and position; those such as
 * target-1-lower belong to the target with RS-485 address 1.
 */
import type { Locator, Page } from '@playwright/test';
import { expect, type Range, test } from './range';

/** Boards and targets stand side by side on a tablet; a phone shows one of them. */
async function openStructure(page: Page): Promise<void> {
  await page.getByRole('tab', { name: 'Управление, 2 из 4' }).click();
  const section = page.getByTestId('equipment-targets');
  // The phone project is 412 wide and has to open the targets first; the tablet, at 1280, already
  // shows them.
  if ((page.viewportSize()?.width ?? 0) < 1200) await section.click();
  await page.getByTestId('targets-structure').click();
}

/** Shelf 1 hangs at the bottom; the hub knows this one by the address 1. */
const firstTarget = (page: Page): Locator => page.getByTestId('structure-target-cell-tgt_1_1_1');

/**
 * Reads the target from the first simulated hub, past the page. The result is a snapshot, so a
 * change must have been awaited before it is read.
 */
async function targetAt(range: Range, address: number) {
  const [hub] = await range.hubs();
  return hub?.targets.find((target) => target.address === address);
}

/**
 * For steps that wait on the hub or the server and may outlast the usual limit of an expectation.
 */
const slow = { timeout: 30_000 };

test.setTimeout(180_000);

test('a technician moves and lights a target, and has the hub show all of them', async ({ page, range }) => {
  await range.openConsole();
  await range.signIn('tech');
  await openStructure(page);
  await expect(firstTarget(page)).toHaveAccessibleName(/полка 1, позиция 1, поднята, RS-485 №1/, { timeout: 40_000 });
  // Measures from the top of the page, so the smaller number is the one drawn higher.
  const heightOf = async (id: string) => (await page.getByTestId(`structure-target-cell-${id}`).boundingBox())?.y ?? 0;
  expect(await heightOf('tgt_1_2_1'), 'the upper shelf is drawn above').toBeLessThan(await heightOf('tgt_1_1_1'));

  await firstTarget(page).click();
  const position = page.getByTestId('target-1-position');
  await page.getByTestId('target-1-lower').click();
  await expect(position).toHaveText('Мишень опущена', slow);
  // Read once without polling: the text awaited just above shows that the command has come
  // through.
  expect((await targetAt(range, 1))?.position).toBe('lowered');
  await page.getByTestId('target-1-raise').click();
  await expect(position).toHaveText('Мишень поднята', slow);
  await page.getByTestId('target-1-front-light').click();
  await expect(page.getByTestId('target-1-front-light')).toHaveAttribute('aria-pressed', 'true', slow);
  await page.getByTestId('target-1-backlight-red').click();
  await expect(page.getByTestId('target-1-backlight-red')).toHaveAttribute('aria-pressed', 'true', slow);
  expect(await targetAt(range, 1)).toMatchObject({ position: 'raised', lit: true, background: 'rgb(255 0 0)' });
  await page.getByRole('button', { name: 'Закрыть' }).click();
  await expect(firstTarget(page)).toHaveAccessibleName(/подсветка мишени включена, фон RGB 255, 0, 0/);

  await page.getByTestId('target-sequential-demo-start').click();
  const stop = page.getByTestId('target-sequential-demo-stop');
  await expect(stop).toBeEnabled(slow);
  // A target must really be moving before the server goes, or the stop below would have nothing to
  // prove.
  await expect.poll(async () => (await range.hubs())[0]?.targets.some((t) => t.position === 'moving'), slow).toBe(true);
  // Targets that move must stop, whatever has become of the server.
  await range.play({ outage: true });
  await stop.click();
  await expect(page.getByTestId('target-sequential-demo-start')).toBeVisible(slow);
  // Asks the hub at each poll, since the page alone could not show that the targets stand still.
  const positions = async () => (await range.hubs())[0]?.targets.map((target) => target.position);
  await expect.poll(positions, slow).not.toContain('moving');
});

test('a technician hangs up the targets of a new location from the template', async ({ page, range }) => {
  await range.openConsole();
  await range.signIn('tech');
  await page.getByTestId('location-card-action-loc_north').click({ timeout: 40_000 });
  await expect(page.getByTestId('location-card-loc_north').getByText('ВЫБРАНА')).toBeVisible({ timeout: 40_000 });
  await openStructure(page);
  await page.getByTestId('create-target-layout').click(slow);
  // No cabinets at all is refused with an alert, and the dialog stays open, so the number can be
  // corrected below.
  await page.getByLabel('Шкафы').fill('0');
  await page.getByRole('button', { name: 'Создать', exact: true }).click();
  await expect(page.getByRole('alert')).toHaveText('Проверьте числа. Всего допускается до 4096 мишеней.');
  await page.getByLabel('Шкафы').fill('2');
  await page.getByRole('button', { name: 'Создать', exact: true }).click();
  // Two cabinets make 40 targets, so the other numbers of the template come to 20 for each
  // cabinet.
  await expect(page.getByTestId('snack')).toHaveText('Структура создана: 40 мишеней.', slow);
  await expect(page.getByTestId(/^structure-target-cell-/)).toHaveCount(40);
});

test('a technician takes a new target into use, and numbers a shelf by lowering its targets', async ({
  page,
  range,
  viewport,
}) => {
  test.skip((viewport?.width ?? 0) >= 1200, 'A technician on a ladder holds a phone.');
  await range.openConsole();
  await range.signIn('tech');
  await openStructure(page);
  await expect(firstTarget(page)).toHaveAccessibleName(/поднята, RS-485 №1/, { timeout: 40_000 });
  // Gives power to a board at address 0, the new one that is about to be given its place. It turns
  // up at the end as address 6 in cabinet 1, shelf 2, position 3.
  await range.target(0, { power: true });
  await page.getByTestId('targets-hub').click();
  await page.getByRole('button', { name: 'Назначить новую плату' }).click();
  await page.getByTestId('provision-target-shelf').fill('2');
  await page.getByTestId('provision-target-position').fill('3');
  await page.getByTestId('provision-target-save').click();
  await expect(page.getByTestId('provision-target-dialog')).toBeHidden({ timeout: 90_000 });

  await page.getByRole('button', { name: 'Автоматическая нумерация мишеней' }).click(slow);
  await page.getByTestId('target-auto-numbering-start').click();
  // Addresses in the order in which their targets are hit. That order becomes the position on the
  // shelf: address 3 goes to position 1, address 1 to position 2 and address 2 to position 3.
  const order = [3, 1, 2];
  for (const [index, address] of order.entries()) {
    const counted = page.getByTestId('target-auto-numbering-captured');
    // Waits until the hits so far are counted, 0 before the first one, so that no target falls
    // before its turn and the order stays certain.
    await expect(counted).toHaveText(`Зафиксировано мишеней: ${index}`, { timeout: 60_000 });
    await range.target(address, { hit: true });
  }
  await expect(page.getByTestId('target-auto-numbering-last-capture')).toHaveText('Последняя: RS-485 №2', slow);
  await page.getByTestId('target-auto-numbering-finish').click();
  await expect(page.getByTestId('target-auto-numbering')).toBeHidden({ timeout: 90_000 });

  await page.getByTestId('targets-structure').click();
  const cell = (place: string) => page.getByTestId(`structure-target-cell-tgt_${place}`);
  await expect(cell('1_2_3'), 'the server knows the new target').toHaveAccessibleName(/RS-485 №6/, slow);
  // Goes through the same order again: index 0 holds address 3, so cell 1_1_1 must now name RS-485
  // №3.
  for (const [index, address] of order.entries()) {
    await expect(cell(`1_1_${index + 1}`)).toHaveAccessibleName(new RegExp(`RS-485 №${address}`), slow);
  }
  await expect(page.getByTestId('targets-unrecorded')).toBeHidden();
});

test('an operator moves targets and cannot set them up', async ({ page, range }) => {
  await range.openConsole();
  await range.signIn('operator');
  await openStructure(page);
  await expect(firstTarget(page)).toHaveAccessibleName(/поднята/, { timeout: 40_000 });
  await firstTarget(page).click();
  await expect(page.getByTestId('target-1-lower')).toBeEnabled(slow);
  await page.getByTestId('target-1-lower').click();
  await expect(page.getByTestId('target-1-position')).toHaveText('Мишень опущена', slow);
  await page.getByTestId('target-details-tab-device').click();
  // That the commands are enabled shows that the target can be reached, so the disabled firmware
  // button next to it comes from the operator's rights.
  await expect(page.getByTestId('target-1-raise')).toBeEnabled(slow);
  await expect(page.getByTestId('target-1-firmware')).toBeDisabled();
  await page.getByRole('button', { name: 'Закрыть' }).click();

  // No hub here reaches the second cabinet: the server has its targets moved.
  await page.getByTestId('structure-target-cell-tgt_2_1_2').click(slow);
  await expect(page.getByTestId('server-target-sheet')).toContainText('Шкаф 2, полка 1');
  await page.getByRole('button', { name: 'Команды мишени' }).click();
  await page.getByRole('menuitem', { name: 'Поднять' }).click();
  await expect(page.getByTestId('target-tgt_2_1_2')).toContainText('поднята', slow);
});

test('a technician has the new firmware installed on all targets and their hub', async ({ page, range }) => {
  // The releases are on offer before the console opens, so it can find them from the start.
  await range.play({ releases: ['hub', 'targets'] });
  await range.openConsole();
  await range.signIn('tech');
  await openStructure(page);
  await page.getByTestId('targets-hub').click();
  await page.getByRole('button', { name: 'Обновить все' }).click({ timeout: 60_000 });
  await page.getByRole('button', { name: 'Готово' }).click({ timeout: 90_000 });
  await expect(page.getByTestId('snack')).toHaveText('Все прошивки обновлены и проверены');
  const [hub] = await range.hubs();
  expect(hub?.firmwareVersion).toBe('2.2.0');
  // The set folds equal versions into one, so a single target left on older firmware would add a
  // second member and fail the test.
  expect(new Set(hub?.targets.map(({ firmwareVersion }) => firmwareVersion))).toEqual(new Set(['1.18.0']));
});
