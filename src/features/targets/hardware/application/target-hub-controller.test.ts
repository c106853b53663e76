/*
 * Drives the target hub controller through a console that is wired to a simulated hub with five
 * targets, and checks what an operator would see. The tests follow the connection, the inventory,
 * single operations, settings and the shutdown, mostly by disturbing the simulated side and
 * waiting until the controller's state has followed. Time is fake, so minutes pass at once, but a
 * promise that depends on a timer settles only when something advances the clock. Tests that must
 * prepare the hub or the structure first create the console and call start themselves; the others
 * use an opened one.
 */
import { newTarget } from '@sim/hub/seed-hub';
import { targetPackage } from '@sim/server/updates/target-package';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { sleep } from '@/core/async';
import { BlePairingRecoveryRequiredException } from '@/core/bluetooth/pairing';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { TargetFrame } from '@/platform/hub-wire';
import { bleId } from '@/platform/ports';
import { TargetHubChoiceException, TargetLighting } from '../domain';
import { outcome } from '../testing/connected-hub';
import { ConsoleHub } from '../testing/console-hub';

/**
 * The simulated hub is KTH-0001, so a structure with this serial does not name it.
 */
const foreign = { structure: { hubSerials: ['KTH-0002'] } };
let console: ConsoleHub;
withFakeTime();
// Runs after each test, also after one that has already shut its console down, so ending must bear
// being repeated.
afterEach(() => outcome(console.end()));

/**
 * Keeps the controller's own order, so the expectations below check the sorting as well.
 */
const addresses = (online = true) =>
  console.controller.targets.ordered
    .filter((target) => target.online === online)
    .map(({ identity }) => identity.address);
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

describe('the connection', () => {
  it('finds the hub of the location and reads its targets', async () => {
    console = await ConsoleHub.open();
    const { controller } = console;
    expect(controller.link.fleetInfo?.serialNumber).toBe('KTH-0001');
    expect(addresses()).toEqual([1, 2, 3, 4, 5]);
    const places = controller.targets.ordered.map(({ placement }) => placement?.key);
    expect(places).toEqual(['1:1:1', '1:1:2', '1:1:3', '1:2:1', '1:2:2']);
    expect(controller.lastError).toBeUndefined();
  });

  it('comes back after every loss, and shows the targets offline until then', async () => {
    console = await ConsoleHub.open();
    const { controller, range } = console;
    // The second loss starts from the link that was restored after the first, so recovery is shown
    // to work repeatedly.
    for (const lose of [() => range.hub.radio.dropLink(), () => range.hub.restart()]) {
      lose();
      await console.until(() => controller.link.phase !== 'ready');
      // The five targets stay in the list while the link is gone; they are just offline.
      expect([addresses(), addresses(false).length]).toEqual([[], 5]);
      await console.until(() => controller.link.phase === 'ready');
      expect(addresses()).toEqual([1, 2, 3, 4, 5]);
    }
  });

  it('leaves what was read last of a target standing', async () => {
    console = await ConsoleHub.open();
    const { targets } = console.controller;
    const cycles = () => targets.nodes.get(1)?.status?.completedCycles;
    await outcome(targets.commands.runTargetCycles(1, 100));
    // Waits on the simulated board itself, so the reading that follows has a count above 2 to
    // fetch.
    await console.until(() => console.range.target(1).status.completedCycles > 2);
    await outcome(targets.settings.readTargetSensors(1));
    expect(cycles()).toBeGreaterThan(2);
    console.range.hub.radio.dropLink();
    await console.until(() => console.controller.link.phase !== 'ready');
    // Going offline must not clear the status, or the operator would lose the last known count.
    expect(cycles()).toBeGreaterThan(2);
  });

  it('is renewed when the hub no longer answers, not when a target does not', async () => {
    console = await ConsoleHub.open();
    const { controller, range } = console;
    // Kept for comparing by identity: the same object means that the link was not renewed.
    const { session } = controller.link;
    range.target(3).loseReplies = 5;
    // Command 16 appears as 0x10 in the message. The hub itself still reports the failure, so the
    // session must survive it.
    expect(await outcome(controller.targets.commands.runTargetCommand(3, 16))).toMatch(/^Target 3 command 0x10 failed/);
    expect(controller.link.session).toBe(session);
    // The hub now receives nothing at all, which the console can notice only by a timeout.
    const deaf = vi.spyOn(range.hub.channel, 'receive').mockImplementation(() => undefined);
    expect(await outcome(controller.targets.commands.runTargetCommand(2, 16))).toBe('timeout');
    // Hearing has to return before the wait below, since a deaf hub could not complete a new
    // connection.
    deaf.mockRestore();
    await console.until(() => controller.link.phase === 'ready' && controller.link.session !== session);
  });

  it('waits for the structure of the targets, which may be loaded anew while the hub is there', async () => {
    console = new ConsoleHub();
    const { controller, structure } = console;
    structure.isLoaded = false;
    controller.start();
    await pass(5000);
    // Missing structure counts as a failure with an explanation for the operator, not as an
    // endless search.
    expect([controller.link.phase, String(controller.lastError)]).toEqual([
      'failed',
      expect.stringContaining('Ожидание загрузки структуры мишеней этой точки.'),
    ]);
    structure.isLoaded = true;
    // The structure is marked loaded before the controller is told, because the notice is what
    // makes it look again.
    controller.notifyHubBindingChanged();
    await console.until(() => controller.link.phase === 'ready');
  });

  it("passes over another location's hub until the structure names it", async () => {
    console = new ConsoleHub();
    const { controller, structure } = console;
    Object.assign(structure, foreign.structure);
    controller.start();
    await console.until(() => controller.lastError !== undefined);
    // The message says that this hub is not bound to the location.
    expect(String(controller.lastError)).toContain('Target Hub KTH-0001 не привязан к этой точке');
    // A whole minute passes to show that the console does not connect to the hub on a later
    // attempt of its own either.
    await pass(60_000);
    expect(console.range.hub.radio.connected).toBe(false);
    structure.hubSerials = ['KTH-0001'];
    // Changing the structure is followed here by a retry by hand, as an operator would do it.
    await controller.link.retryNow();
    await console.until(() => controller.link.phase === 'ready');
  });

  it.each([
    ['paired again', new BlePairingRecoveryRequiredException({ remoteId: bleId('hub'), reason: 'phoneBondMissing' })],
    ['chosen', new TargetHubChoiceException('choose')],
  ])('is left to the operator when the hub has to be %s', async (_, reason) => {
    console = new ConsoleHub();
    const { controller, range } = console;
    const connect = vi.spyOn(range.client, 'connectAndHandshake');
    // Only the first call is rejected; later ones reach the real method, so the retry can succeed.
    connect.mockRejectedValueOnce(reason);
    controller.start();
    await pass(60_000);
    // After a minute there was still one attempt. These errors need a person, so the console must
    // not retry by itself.
    expect([connect.mock.calls.length, controller.link.phase, controller.lastError]).toEqual([1, 'failed', reason]);
    // The sleep starts on this line, so the choice ends 20 seconds from here whenever the retry
    // asks for it.
    vi.spyOn(range.client, 'chooseHub').mockReturnValue(sleep(20_000).then(() => false));
    const retry = controller.link.retryNow();
    await pass(19_000);
    // At 19 seconds the choice is still open, and connecting has to wait for it. The 2 seconds
    // below take the clock past its end.
    expect(connect).toHaveBeenCalledOnce();
    await pass(2000);
    await retry;
    await console.until(() => controller.link.phase === 'ready');
  });

  it('leaves the hub to other consoles while nobody works with it, once what was begun is done', async () => {
    console = await ConsoleHub.open();
    const { controller, range } = console;
    // The package is large enough that the installation is still running a second later.
    const installation = controller.firmware.updateTargetFirmware(1, targetPackage('1.18.0', 20_000));
    const use = (isInUse: boolean) => {
      // Setting the flag alone does nothing; the link has to be told to look at it.
      console.isInUse = isInUse;
      controller.link.followUse();
    };
    use(false);
    await pass(1000);
    // Nobody uses the hub any more, yet the link stays because target 1 is still being updated.
    expect([range.hub.radio.connected, controller.targets.busyAddress]).toEqual([true, 1]);
    expect(await outcome(installation)).toBeUndefined();
    // Once the installation is done, the hub must be free within a second.
    await console.until(() => !range.hub.radio.connected, 1000);
    await pass(60_000);
    // The phase is 'idle' and not 'failed': the hub was left on purpose, and no reconnection was
    // tried for a minute.
    expect([range.hub.radio.connected, controller.link.phase]).toEqual([false, 'idle']);
    use(true);
    await console.until(() => controller.link.phase === 'ready');
  });

  it('finds it again for a batch of updates that goes on while its operator reads something else', async () => {
    console = await ConsoleHub.open();
    const { controller, range } = console;
    // Marks an update as going on until release is called, even while no single command is
    // running.
    const release = controller.traffic.begin('update');
    console.isInUse = false;
    controller.link.followUse();
    range.hub.radio.dropLink();
    await console.until(() => controller.link.phase !== 'ready');
    // Nobody has the screen in use, so it is the open update that brings the link back.
    await console.until(() => controller.link.phase === 'ready');
    release();
    // With the update released, the last reason to hold the hub is gone.
    await console.until(() => !range.hub.radio.connected, 2000);
  });

  it('gives the radio to the update of a board', async () => {
    console = new ConsoleHub();
    console.boards.areUpdating = true;
    console.controller.start();
    await pass(60_000);
    expect(console.range.hub.radio.connected).toBe(false);
    console.boards.areUpdating = false;
    await console.until(() => console.controller.link.phase === 'ready');
    // This time the link is already up, so it is the command that must be refused, with a text
    // that names the update as the reason.
    console.boards.areUpdating = true;
    const refusal = 'Bluetooth занят обновлением прошивки привода. Повторите позже';
    expect(await outcome(console.controller.targets.commands.runTargetCommand(1, 16))).toBe(refusal);
  });
});

describe('the inventory', () => {
  it('has every good target online beside a dead one, and the dead one later', async () => {
    console = new ConsoleHub();
    const { controller, range } = console;
    // Far more lost replies than the inventory asks for, so the target stays silent for the whole
    // of it. The link must become ready all the same.
    range.target(2).loseReplies = 1000;
    controller.start();
    await console.until(() => controller.link.phase === 'ready');
    expect([addresses(), addresses(false)]).toEqual([[1, 3, 4, 5], [2]]);
    range.target(2).loseReplies = 0;
    // Asked for explicitly, so the target is back as soon as the refresh ends.
    await outcome(controller.targets.refreshInventory());
    expect(addresses()).toEqual([1, 2, 3, 4, 5]);
  });

  it.each([
    ['for somebody else', { source: 77 }],
    ['in words of its own', { payload: Uint8Array.of(0, 1, 2) }],
  ])('has every good target online beside a foreign board that answers %s', async (_, said) => {
    console = new ConsoleHub();
    const { controller, range } = console;
    const board = range.target(3);
    // Bound before the method is replaced below; calling board.answer inside the replacement would
    // call itself without end.
    const answer = board.answer.bind(board);
    board.answer = (frame) => {
      const reply = answer(frame);
      // No reply stays no reply. Otherwise the frame is copied with either its source or its
      // payload replaced.
      return reply && new TargetFrame({ ...reply, ...said });
    };
    controller.start();
    await console.until(() => controller.link.phase === 'ready');
    // The strange answers cost target 3 its place online and leave the others alone.
    expect([addresses(), addresses(false)]).toEqual([[1, 2, 4, 5], [3]]);
  });

  it('follows the bus: a target that is switched off, on, exchanged or new', async () => {
    console = await ConsoleHub.open();
    const { controller, range } = console;
    range.target(4).switchPower(false);
    // The test asks for no refresh here, so the console has to learn of the change from the hub.
    await console.until(() => controller.targets.nodes.get(4)?.online === false);
    range.target(4).switchPower(true);
    await console.until(() => controller.targets.nodes.get(4)?.online === true);

    // Switched off first, since two live boards with address 5 would answer at the same time.
    range.target(5).switchPower(false);
    const fresh = newTarget(9);
    fresh.switchPower(true);
    fresh.address = 5;
    range.hub.bus.connect(fresh);
    const uid = () => controller.targets.nodes.get(5)?.identity.uidHex;
    // The address stays 5, so the exchange shows in the uid, which ends in 9 for the board made
    // with that number. Waiting for online too makes sure that the new board was really reached.
    await console.until(() => uid()?.endsWith('9') === true && controller.targets.nodes.get(5)?.online === true);
  });

  it('is read target by target behind a hub that only passes frames on', async () => {
    console = new ConsoleHub();
    const { controller, range, structure } = console;
    // No serial is bound here, and the hub must still be accepted.
    structure.hubSerials = [];
    // Has to be set before the start, because it decides how the inventory is read.
    range.hub.fit('relayOnly');
    controller.start();
    // Reading each target over the air takes much longer, hence the limit of five minutes of fake
    // time.
    await console.until(() => controller.link.phase === 'ready', 300_000);
    expect(addresses()).toEqual([1, 2, 3, 4, 5]);
    // The target falls without a command from the console, so the change must be picked up by the
    // console's own reading.
    range.target(2).drive.hit();
    await console.until(() => controller.targets.nodes.get(2)?.status?.raised === false);
  });
});

describe('an operation', () => {
  it('moves a target, is recorded, and refuses a second one', async () => {
    console = await ConsoleHub.open();
    const { controller, audits } = console;
    // Left running on purpose: the next command has to meet it halfway.
    const lowered = controller.targets.commands.runTargetCommand(2, 17);
    expect(await outcome(controller.targets.commands.runTargetCommand(3, 17))).toBe(
      'Another target command is in progress',
    );
    expect(await outcome(lowered)).toBeUndefined();
    await console.until(() => controller.targets.nodes.get(2)?.status?.raised === false);
    // The refused command is recorded too, and it comes first because it ends while the other is
    // still under way.
    expect(audits.map(({ kind, result, address }) => [kind, result, address])).toEqual([
      ['lower', 'failed', 3],
      ['lower', 'completed', 2],
    ]);
  });

  it('on the lamps shows, whenever the hub tells of the target meanwhile', async () => {
    console = await ConsoleHub.open();
    const { controller, range } = console;
    // Announces news of target 2, waits the given time and then makes the change, so that the
    // change falls into the reading which the news sets off.
    const afterNews = async (ms: number, change: () => Promise<void>) => {
      range.hub.watch.journalTold(2);
      await pass(ms);
      await outcome(change());
      await pass(100);
    };
    // The number serves as both the delay in milliseconds and the brightness. Going from 1 to 30
    // tries different moments of the reading, and each round has a value that differs from the one
    // before.
    for (let front = 1; front <= 30; front += 1) {
      const isOn = front % 2 === 0;
      await afterNews(front, () =>
        controller.targets.commands.setLighting(2, new TargetLighting({ front, red: 0, green: 0, blue: 0 })),
      );
      await afterNews(front, () => controller.targets.commands.setStatusIndicationEnabled(2, isOn));
      // Read again after both changes. A reading that began before a change and ended after it
      // must not put the old value back.
      const { lighting, identity } = controller.targets.nodes.get(2) ?? {};
      expect([lighting?.front, identity?.statusIndicationEnabled]).toEqual([front, isOn]);
    }
  });

  it('that the link broke off leaves nothing behind for the next one', async () => {
    console = await ConsoleHub.open();
    const { controller, range } = console;
    // The result of the next command is lost, so it would go on waiting and keep the target busy.
    range.hub.channel.loseResults = 1;
    const broken = controller.targets.commands.runTargetCommand(2, 17);
    await pass(50);
    expect(controller.targets.busyAddress).toBe(2);
    range.hub.radio.dropLink();
    // The command ends with the loss of the link itself and does not wait for its own timeout.
    expect(await outcome(broken)).toBe('Target Hub disconnected');
    expect(controller.targets.busyAddress).toBeUndefined();
    await console.until(() => controller.link.phase === 'ready');
    // A leftover of the broken command would refuse this one as a second operation.
    expect(await outcome(controller.targets.commands.runTargetCommand(2, 16))).toBeUndefined();
  });

  it('is possible on a target that was found while the others are still looked for', async () => {
    console = await ConsoleHub.open();
    const { controller, range } = console;
    // A few lost replies keep the inventory busy with target 5 while target 1 is already known.
    range.target(5).loseReplies = 4;
    const refresh = outcome(controller.targets.refreshInventory());
    await console.until(
      () => controller.link.phase === 'discovering' && controller.targets.commands.targetVerifiedForQuickCommands(1),
    );
    // Being listed is not enough: a target that has not answered in this inventory takes no quick
    // commands yet.
    expect(controller.targets.commands.targetVerifiedForQuickCommands(5)).toBe(false);
    expect(await outcome(controller.targets.commands.runTargetCommand(1, 17))).toBeUndefined();
    // The hub tells that it has moved, and the target is asked again: it obeys meanwhile.
    const refused = vi.fn();
    // Asks at each notice of the controller, so even a short moment in which target 1 is not ready
    // would be caught.
    controller.listen(() => controller.targets.commands.targetVerifiedForQuickCommands(1) || refused());
    await refresh;
    expect(refused).not.toHaveBeenCalled();
    await console.until(() => controller.targets.nodes.get(1)?.status?.raised === false);
    // Target 5 runs out of lost replies and joins the others in the end.
    await console.until(() => addresses().length === 5);
  });
});

describe('the settings of a target', () => {
  it('are read, and changed only as the target confirms it', async () => {
    console = await ConsoleHub.open();
    const { controller, audits } = console;
    const changed = outcome(controller.targets.settings.updateTargetConfiguration(3, 'motorMaxSpeedSps', 700));
    expect(await changed).toMatchObject({});
    const settings = controller.targets.settings.readTargetSettings(3);
    await outcome(settings);
    // The value comes from a second reading of the target and not from what the change returned.
    expect((await settings).configuration.value('motorMaxSpeedSps')).toBe(700);
    const details = { field: 'motorMaxSpeedSps', field_label: 'Основная скорость', value: 700, unit: 'шаг/с' };
    // One entry in all: the reading that came after the change is not recorded.
    expect(audits).toMatchObject([{ kind: 'configuration', result: 'completed', auditDetails: details }]);
  });

  it.each([
    [
      'a moving target',
      (hub: ConsoleHub) => hub.range.target(3).drive.cycle(50),
      'Дождитесь остановки мотора перед изменением настроек.',
    ],
    ['another update of equipment', (hub: ConsoleHub) => hub.gate.acquire('прошивка'), 'Оборудование сейчас занято.'],
  ])('stay with %s', async (_, happens, refusal) => {
    console = await ConsoleHub.open();
    // Either the motor is set going or the shared gate is taken, each just before the change is
    // asked for.
    happens(console);
    expect(
      await outcome(console.controller.targets.settings.updateTargetConfiguration(3, 'motorMaxSpeedSps', 700)),
    ).toBe(refusal);
  });

  it('are not read from another session than the one that was opened', async () => {
    console = await ConsoleHub.open();
    const { controller, range } = console;
    const read = outcome(controller.targets.settings.readTargetSensors(3));
    range.hub.radio.dropLink();
    // The reading belongs to the session in which the target was opened. It is given up with a
    // request to open the target again, and not continued on the next link.
    expect(await read).toBe('Подключение изменилось. Откройте мишень заново.');
  });
});

it('ends once, and leaves the hub to others', async () => {
  console = await ConsoleHub.open();
  const { controller, range } = console;
  const dispose = vi.spyOn(range.client, 'dispose');
  // Both calls must settle, the second one as well, although the first is already taking
  // everything down.
  expect(await outcome(Promise.all([controller.shutdown(), controller.shutdown()]))).not.toBe('still waiting');
  expect(dispose).toHaveBeenCalledTimes(1);
  expect(range.hub.radio.connected).toBe(false);
  // A minute is time enough for a reconnection, which must not happen after the end.
  await pass(60_000);
  expect(range.hub.radio.connected).toBe(false);
});
