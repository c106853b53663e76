/*
 * Breaks off firmware updates of the hub and of a target halfway, and looks at where the equipment
 * ends up. Two consoles stand over the same equipment. Before each test the hub is moved from the
 * first to the second, which then installs. The tests wait for a stage text of that installation
 * to choose the moment of the trouble.
 */
import { hubImage } from '@sim/server/updates/hub-image';
import { targetPackage } from '@sim/server/updates/target-package';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { weathers } from '@/platform/sim/weather';
import { WholeConsole } from '../whole-console';

/** The hub is rather for the counter, and the technician has it just now. */
let counter: WholeConsole;
let technician: WholeConsole;

const hubOf = (tablet: WholeConsole) => tablet.location.targets.hub;
const isReady = (tablet: WholeConsole) => hubOf(tablet).link.phase === 'ready';

withFakeTime();
beforeEach(async () => {
  counter = await WholeConsole.signedIn('operator');
  counter.weather = weathers.ordinary;
  await counter.withHub();
  technician = await WholeConsole.signedIn('admin', counter);
  await passTime(15_000);
  counter.radio.switchAdapter('off');
  await until(() => isReady(technician), 'the hub at the technician');
  // Only now, with the hub already at the technician: sooner, the counter could have taken it
  // back.
  counter.radio.switchAdapter('on');
  await passTime(5000);
});
afterEach(async () => {
  await Promise.allSettled([counter.end(), technician.end()]);
  counter.hub?.switchPower(false);
});

/** Acts once, as soon as the installation shows this stage. */
function at(stage: string, act: () => void): void {
  // It has to be set before the update begins. It lets go before it acts, so that changes caused
  // by the act itself do not set it off again.
  const stop = hubOf(technician).listen(() => {
    if (!hubOf(technician).firmware.transfer?.stage.startsWith(stage)) return;
    stop();
    act();
  });
}

it('a hub that restarts slowly with its new firmware comes back to whoever has installed it', async () => {
  at('Переподключаюсь', () => {
    counter.hub?.switchPower(false);
    setTimeout(() => counter.hub?.switchPower(true), 15_000);
  });
  await done(hubOf(technician).firmware.updateHubFirmware(hubImage('2.2.0', 9000)));
});

it('a target whose update was broken off on trial keeps its new firmware, though another console has the hub', async () => {
  at('Ожидаю запуск', () => technician.radio.switchAdapter('off'));
  const update = hubOf(technician).firmware.updateTargetFirmware(2, targetPackage('1.18.0', 500));
  expect(await failureOf(update)).toBeInstanceOf(Error);
  await until(() => isReady(counter), 'the hub at the counter');
  await passTime(5000);
  const target = counter.hub?.bus.targets.find(({ address }) => address === 2);
  // A version that merely ran on trial would not prove much, so the target has to start once more
  // before its version is read.
  target?.switchPower(false);
  target?.switchPower(true);
  expect(target?.flash.version).toMatchObject({ major: 1, minor: 18 });
});
