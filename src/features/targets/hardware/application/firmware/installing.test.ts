/*
 * Runs firmware installations through the console's controller against a simulated hub and its
 * targets, on fake time. Each test gets a new console whose catalog serves four releases from
 * memory and can be cut off in the middle of a test. Trouble is mostly injected when the shown
 * stage of the transfer reaches a given text, so the tests depend on the wording of the stages.
 * Results are then read from several sides: the returned value or error text, the version in the
 * simulated flash, the audit lines, and whether the console is free for other work again.
 */
import { hubImage } from '@sim/server/updates/hub-image';
import { targetPackage } from '@sim/server/updates/target-package';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { hex } from '@/core/bytes';
import { sha256 } from '@/core/crypto';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { hubEventCodes, TargetHubOtaProgress } from '@/platform/hub-wire';
import { HttpError } from '@/platform/ports';
import { TargetFirmwareCatalog, type TargetFirmwareDeviceKind, TargetFirmwareRelease } from '../../domain';
import { outcome } from '../../testing/connected-hub';
import { ConsoleHub } from '../../testing/console-hub';

const files = new Map([
  ['1.17.0', targetPackage('1.17.0', 500)],
  ['1.18.0', targetPackage('1.18.0', 500)],
  ['2.1.26', hubImage('2.1.26', 9000)],
  ['2.2.0', hubImage('2.2.0', 9000)],
]);
const hardware = { hub: 'esp32s3-n16r8', target: 'stm32g031-stepper-v1.1' };

/**
 * Size and hash are taken from the very bytes that `download` hands out, so both agree. Each call
 * makes a new object, which matters where a release has to be the one from the catalog.
 */
function release(kind: TargetFirmwareDeviceKind, version: string): TargetFirmwareRelease {
  const file = files.get(version) ?? new Uint8Array();
  const url = `https://updates.example/${version}`;
  const about = { kind, version, url, hardware: hardware[kind], channel: 'stable', publishedAt: undefined };
  return new TargetFirmwareRelease({ ...about, sizeBytes: file.length, sha256: hex(sha256(file)) });
}

const releases = {
  target: release('target', '1.18.0'),
  oldTarget: release('target', '1.17.0'),
  hub: release('hub', '2.2.0'),
  oldHub: release('hub', '2.1.26'),
};

let console: ConsoleHub;
/**
 * Read at each call of the catalog, so a test can switch the site off and on while the console is
 * running.
 */
let isSiteOut: boolean;

withFakeTime();
beforeEach(async () => {
  isSiteOut = false;
  const reachSite = () => {
    if (isSiteOut) throw new HttpError('network', 'no internet');
  };
  console = await ConsoleHub.open({
    firmwareCatalog: {
      fetch: async () => {
        reachSite();
        return new TargetFirmwareCatalog(Object.values(releases));
      },
      download: async ({ version }, progress) => {
        reachSite();
        progress?.(0.5);
        return files.get(version) ?? new Uint8Array();
      },
    },
  });
});
afterEach(() => outcome(console.end()));

const file = (version: string) => files.get(version) ?? new Uint8Array();
const end = (work: Promise<unknown>) => outcome(work, 300_000);
const shownVersion = (address: number) => console.controller.targets.nodes.get(address)?.identity.firmwareVersion;
/**
 * A missing version becomes an empty piece in `join`, and `trim` drops it at the end. An update
 * from a file therefore gives "targetFirmware completed 1.17.0", one from the catalog adds the new
 * version.
 */
const audits = () =>
  console.audits.map(({ kind, result, auditDetails: { previous_version: from, new_version: to } }) =>
    [kind, result, from, to].join(' ').trim(),
  );

/** Acts once, as soon as the transfer shows this stage. */
function at(stage: string, act: () => void): void {
  // Stops listening before it acts, since the act may itself cause a change and would otherwise
  // run again. A change without a transfer is passed over.
  const stop = console.controller.listen(() => {
    if (!console.controller.firmware.transfer?.stage.startsWith(stage)) return;
    stop();
    act();
  });
}

/**
 * The power comes back after three seconds of fake time, so the caller has to let the clock run
 * on.
 */
function restartHub(): void {
  const { hub } = console.range;
  hub.switchPower(false);
  setTimeout(() => hub.switchPower(true), 3000);
}

/** Nothing keeps the hub, its targets or other equipment from work. */
async function expectFree() {
  const { controller } = console;
  // The hub may still be restarting when a test gets here, so the link is awaited before anything
  // else is judged.
  await console.until(() => controller.link.phase === 'ready', 200_000);
  expect([controller.targets.busyAddress, controller.firmware.isAtWork]).toEqual([undefined, false]);
  expect(console.gate.held).toBe(false);
  // A real command shows more than the flags do: it would fail if the radio or target 2 were still
  // held. Waiting for its end keeps it out of the steps that follow.
  expect(await end(controller.targets.commands.runTargetCommand(2, 17))).toBeUndefined();
  await console.until(() => controller.targets.nodes.get(2)?.status?.operation === 'none');
}

it('offers what is newer than the device, and installs nothing else', async () => {
  const { firmware } = console.controller;
  const { target, oldTarget, hub, oldHub } = releases;
  expect(firmware.offers.hubFirmwareReleases).toEqual([hub, oldHub]);
  // The list of releases also holds the version the hub already runs; only 2.2.0 counts as an
  // update for it.
  expect([firmware.offers.hubFirmwareUpdate, firmware.offers.targetFirmwareUpdate(2)]).toEqual([hub, target]);
  expect(firmware.offers.targetFirmwareUpdate(77)).toBeUndefined();
  // In order: a newer release for target 2, one it already has, a target release without an
  // address, a hub release with an address, and a copy equal to the hub release that did not come
  // from the catalog. Only the first may be installed.
  const may = [
    firmware.offers.canInstallFirmwareRelease(target, 2),
    firmware.offers.canInstallFirmwareRelease(oldTarget, 2),
    firmware.offers.canInstallFirmwareRelease(target),
    firmware.offers.canInstallFirmwareRelease(hub, 2),
    firmware.offers.canInstallFirmwareRelease(release('hub', '2.2.0')),
  ];
  expect(may).toEqual([true, false, false, false, false]);
  expect(await end(firmware.installFirmwareRelease(oldHub))).toMatch(/^Список обновлений изменился/);
  // A missing `confirmInstall` is an error, unlike a "no" from it, which resolves to false.
  expect(await end(firmware.installFirmwareRelease(target, { targetAddress: 2 }))).toMatch(/требует подтверждения$/);
});

describe('a target', () => {
  it('gets a release once the operator has agreed', async () => {
    const { firmware } = console.controller;
    const install = (answer: boolean) =>
      end(
        firmware.installFirmwareRelease(releases.target, {
          targetAddress: 2,
          confirmInstall: async () => answer,
        }),
      );
    expect(await install(false)).toBe(false);
    // A refusal comes before anything is recorded: the target keeps its version and there is no
    // audit line, not even a failed one.
    expect([shownVersion(2), audits()]).toEqual(['1.17.0', []]);
    expect(await install(true)).toBe(true);
    expect([shownVersion(2), firmware.offers.targetFirmwareUpdate(2)]).toEqual(['1.18.0', undefined]);
    expect(audits()).toEqual(['targetFirmware completed 1.17.0 1.18.0']);
    await expectFree();
  });

  it('gets what another one got also without the site, whose silence is no fault of the hub', async () => {
    const { controller } = console;
    const { firmware } = controller;
    const install = (targetAddress: number) =>
      end(firmware.installFirmwareRelease(releases.target, { targetAddress, confirmInstall: async () => true }));
    isSiteOut = true;
    expect(await install(2)).toMatch(/^Сайт с прошивками недоступен/);
    // The failure stays with the offers and does not become the console's last error, which would
    // put the blame on the hub.
    expect([controller.lastError, firmware.offers.error]).toEqual([undefined, expect.any(HttpError)]);
    isSiteOut = false;
    // Nobody asks for the catalog here: the offers have to recover by themselves once the site is
    // back.
    await console.until(() => firmware.offers.error === undefined, 70_000);
    expect(await install(2)).toBe(true);
    // The site is out again, so target 3 can only get the bytes kept from the download for target
    // 2.
    isSiteOut = true;
    expect(await install(3)).toBe(true);
  });

  it('lets the hub tell first what its targets did: a duel may wait for it', async () => {
    const { firmware, journal } = console.controller;
    // Marks are kept in microseconds, hence the factor. The comparison below allows 100000 of
    // them, a tenth of a second, before the start.
    const beganUs = Date.now() * 1000;
    await end(firmware.updateTargetFirmware(2, file('1.18.0')));
    expect(journal.marks.toldUntilUs).toBeGreaterThan(beganUs - 100_000);
  });

  it('gets a file also when answers are lost on the way', async () => {
    // The loss falls in the middle of the transfer, when part of the package has already been
    // taken. The update must still end without an error.
    at('Передача firmware · 56%', () => Object.assign(console.range.hub.channel, { loseResults: 1 }));
    expect(await end(console.controller.firmware.updateTargetFirmware(2, file('1.18.0')))).toBeUndefined();
    expect([shownVersion(2), audits()]).toEqual(['1.18.0', ['targetFirmware completed 1.17.0']]);
    await expectFree();
  });

  it('keeps the old firmware when the hub restarts meanwhile, and can be tried again', async () => {
    at('Передача firmware · 56%', restartHub);
    const { controller } = console;
    expect(await end(controller.firmware.updateTargetFirmware(2, file('1.18.0')))).toMatch(
      /^Подключение Target Hub изменилось/,
    );
    // The link may be ready before the target has been heard again, and the second try needs the
    // target.
    await console.until(() => controller.targets.nodes.get(2)?.online === true, 200_000);
    await expectFree();
    expect(await end(controller.firmware.updateTargetFirmware(2, file('1.18.0')))).toBeUndefined();
    // `expectFree` has sent a command in between, so only the lines about firmware are compared.
    // The failed try stays on record beside the completed one.
    expect(audits().filter((one) => one.startsWith('targetFirmware'))).toEqual([
      'targetFirmware failed 1.17.0',
      'targetFirmware completed 1.17.0',
    ]);
  });

  it('stays with the new firmware also when the link broke before it was confirmed', async () => {
    const { controller, range } = console;
    // One second into the wait for the start, the target has its package but the console has not
    // yet seen it confirmed. The update is reported as failed although the new firmware is there.
    at('Ожидаю запуск', () => setTimeout(() => range.hub.radio.dropLink(), 1000));
    expect(await end(controller.firmware.updateTargetFirmware(2, file('1.18.0')))).toMatch(/^Подключение Target Hub/);
    await console.until(() => shownVersion(2) === '1.18.0');
    await vi.advanceTimersByTimeAsync(3000);
    // Off and on again: the target must still run minor version 18 after a restart of its own,
    // which shows that the new firmware was kept for good.
    for (const on of [false, true]) range.target(2).switchPower(on);
    expect(range.target(2).flash.version.minor).toBe(18);
    await expectFree();
  });

  it('is updated though the hub does not find its targets afterwards', async () => {
    const { session } = console.range.client;
    // Only the first rescan fails. The target is updated by then, so the call resolves and the
    // audit says completed, while the last error tells of both the update and the failed search.
    if (session) vi.spyOn(session.fleet, 'rescan').mockRejectedValueOnce(new Error('nobody there'));
    expect(await end(console.controller.firmware.updateTargetFirmware(2, file('1.18.0')))).toBeUndefined();
    expect(`${console.controller.lastError}`).toMatch(/Прошивка мишени №2 обновлена.*nobody there$/);
    expect(audits()).toEqual(['targetFirmware completed 1.17.0']);
  });

  it('is refused a broken file and whatever is meant for another board', async () => {
    const { controller, range } = console;
    const { firmware } = console.controller;
    // A hub image is handed to a target, and the package check turns it down.
    expect(await end(firmware.updateTargetFirmware(2, file('2.2.0')))).toMatch(/^TFW1/);
    const [here, other] = [range.target(2), range.target(3)];
    here.switchPower(false);
    // With target 2 switched off, another board answers at its address. It must be noticed before
    // anything is written, so that board goes on running its application in version 17.
    Object.assign(other, { address: 2 });
    expect(await end(firmware.updateTargetFirmware(2, file('1.18.0')))).toMatch(/другая мишень или новая версия/);
    expect([other.flash.running, other.flash.version.minor]).toEqual(['application', 17]);
    expect(controller.targets.busyAddress).toBeUndefined();
  });
});

describe('the hub', () => {
  it('comes back with a release, its targets with it', async () => {
    const { controller, range } = console;
    // Stages are gathered while they pass, because the shown progress is cleared at the end of the
    // installation and could not be read afterwards.
    const stages = new Set<string | undefined>();
    controller.listen(() => stages.add(controller.firmware.transfer?.stage));
    expect(await end(controller.firmware.installFirmwareRelease(releases.hub))).toBe(true);
    // The first value is what the simulated flash holds, the second what the new session was told;
    // both have to agree.
    expect([range.hub.flash.version, controller.link.session?.firmwareRevision]).toEqual(['2.2.0', '2.2.0']);
    expect(audits()).toEqual(['hubFirmware completed 2.1.26 2.2.0']);
    expect([...stages]).toContain('Прошивка 2.2.0 установлена и проверена');
    expect([...stages].some((stage) => stage?.startsWith('Быстрая передача · '))).toBe(true);
    await expectFree();
    expect(controller.firmware.offers.hubFirmwareUpdate).toBeUndefined();
  });

  // The table is built before any console is opened, so each entry is a function that reads
  // `console` only when it runs. A lost packet leaves the hub short of the window's end, and
  // sending resumes from the position it reports.
  it.each([
    ['a packet', () => vi.spyOn(console.range.hub.flash, 'take').mockReturnValueOnce(false)],
    ['an answer', () => Object.assign(console.range.hub.channel, { loseResults: 1 })],
  ])('gets a file also when %s is lost on the way', async (_, lose) => {
    at('Быстрая передача', lose);
    expect(await end(console.controller.firmware.updateHubFirmware(file('2.2.0')))).toBeUndefined();
    expect(console.range.hub.flash.version).toBe('2.2.0');
    await expectFree();
  });

  it('without a fast channel gets it piece by piece', async () => {
    const { controller, range } = console;
    const { firmware } = range.client.session ?? {};
    // A payload length of 0 makes `sendHubImage` take the acknowledged way.
    if (firmware) vi.spyOn(firmware, 'maximumFastHubOtaPayloadLength', 'get').mockReturnValue(0);
    const isSlow = vi.fn();
    // This wording belongs to the acknowledged way alone, as fast stages begin differently. Seeing
    // it at 100% shows that the whole image went that way.
    at('Передача прошивки · 100%', isSlow);
    expect(await end(controller.firmware.updateHubFirmware(file('2.2.0')))).toBeUndefined();
    expect([isSlow.mock.calls.length, range.hub.flash.version]).toEqual([1, '2.2.0']);
  });

  it('that takes nothing any more is given up, and told to forget what it has', async () => {
    const { controller, range } = console;
    // The first window has already gone through when this takes effect. From then on the position
    // stands still, and the twelfth query without gain ends the transfer.
    at('Быстрая передача', () => vi.spyOn(range.hub.flash, 'take').mockReturnValue(false));
    // Exactly one abort is expected, the one sent when the transfer fails.
    const abort = vi.spyOn(range.hub.flash, 'abort');
    expect(await end(controller.firmware.updateHubFirmware(file('2.2.0')))).toMatch(/Hub не принимает данные$/);
    expect(abort).toHaveBeenCalledOnce();
    await expectFree();
  });

  it.each([
    ['restarts', restartHub],
    ['does not get a question', () => Object.assign(console.range.hub.radio.faults, { loseWrites: 1 })],
  ])('that %s before it has all of it keeps the old one, and can be tried again', async (_, trouble) => {
    const { range } = console;
    const { firmware } = console.controller;
    // The listener acts once only, so the second try below runs undisturbed.
    at('Быстрая передача', trouble);
    expect(await end(firmware.updateHubFirmware(file('2.2.0')))).toMatch(/^Подключение, плата или версия изменились/);
    await expectFree();
    expect(await end(firmware.updateHubFirmware(file('2.2.0')))).toBeUndefined();
    expect(range.hub.flash.version).toBe('2.2.0');
  });

  it('that comes back with the old version is not taken for updated', async () => {
    // The simulated hub restarts properly but with its old firmware. A new boot id alone must not
    // be enough: the version it reports decides.
    console.range.hub.flash.rollsBack = true;
    expect(await end(console.controller.firmware.updateHubFirmware(file('2.2.0')))).toMatch(
      /сообщает версию 2.1.26, ожидалась 2.2.0.*возможен откат/,
    );
    expect(audits()).toEqual(['hubFirmware failed 2.1.26']);
    await expectFree();
  });

  it('that does not come back leaves the console looking for it', async () => {
    const { controller, range } = console;
    // The image is already committed at this stage, so only the return of the hub is missing. The
    // poll gives up after 120 seconds and the message says that the link will be restored.
    at('Переподключаюсь', () => range.hub.radio.moveInRange(false));
    expect(await end(controller.firmware.updateHubFirmware(file('2.2.0')))).toMatch(/приложение восстановит связь/);
    // The gate must be free even while the hub is still away, or other equipment would stay
    // blocked. The link then recovers without a new request.
    expect(console.gate.held).toBe(false);
    range.hub.radio.moveInRange(true);
    await expectFree();
  });

  it('may tell of firmware at any time: only an update shows it', async () => {
    const progress = TargetHubOtaProgress.encode({ bytesDone: 5, bytesTotal: 10 });
    // Half of an image is reported while nothing is being sent. Such a report must not bring up a
    // transfer, or the console would look busy.
    console.range.hub.report(hubEventCodes.hubFirmware, progress);
    await vi.advanceTimersByTimeAsync(1000);
    await expectFree();
  });
});

it('one firmware at a time is installed on the range', async () => {
  const { controller, gate } = console;
  const lease = gate.acquire('прошивка привода');
  expect(await end(controller.firmware.updateHubFirmware(file('2.2.0')))).toMatch(/уже выполняется: прошивка привода$/);
  // The refused update must not give back a lease that is not its own.
  expect(gate.holder).toBe('прошивка привода');
  lease.release();
  // Not awaited on purpose: the question stays open for five seconds, and during that time a file
  // for another target has to be refused. A "no" at the end frees everything again.
  const slow = controller.firmware.installFirmwareRelease(releases.target, {
    targetAddress: 2,
    confirmInstall: () => new Promise((resolve) => setTimeout(() => resolve(false), 5000)),
  });
  expect(await end(controller.firmware.updateTargetFirmware(3, file('1.18.0')))).toBe(
    'Загрузка прошивки уже выполняется',
  );
  expect(await end(slow)).toBe(false);
  await expectFree();
});
