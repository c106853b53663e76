/*
 * Runs the updater against a simulated hub with several targets under fake time, and checks which
 * firmware is left in a target after success, lost answers, hub restarts and rollbacks. Each test
 * starts from a freshly connected hub, held in a shared variable. The update helper starts a run
 * and can trigger an event when a given stage is reported; versionAfterPowerLoss then cuts the
 * power, so that a version merely on trial does not pass for an installed one.
 */
import { simulatedBootWord } from '@sim/hub/boot-word';
import { newTarget } from '@sim/hub/seed-hub';
import { targetPackage } from '@sim/server/updates/target-package';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { TargetFirmwarePackage } from '../../domain';
import { connectToSeedHub, outcome } from '../../testing/connected-hub';
import type { SimulatedHub } from '../../testing/simulated-hub';
import { TargetFirmwareUpdater } from './target-firmware-updater';

const firmware = TargetFirmwarePackage.decode(targetPackage('1.18.0', 500));
const old = { major: 1, minor: 17, patch: 0 };
const updated = { major: 1, minor: 18, patch: 0 };

let range: SimulatedHub;
withFakeTime();
beforeEach(async () => {
  range = await connectToSeedHub();
});
afterEach(() => {
  range.hub.switchPower(false);
});

/** `during` runs when the stage that begins with these words does. */
function update(address = 2, during: Readonly<Record<string, () => void>> = {}) {
  // Returns at once, before the update is over: stages fills up while it runs and should be read
  // after end has been awaited. end gives undefined for success and otherwise the message of the
  // failure.
  const updater = new TargetFirmwareUpdater(range.client, simulatedBootWord);
  const stages: string[] = [];
  const onProgress = (fraction: number, stage: string) => {
    stages.push(`${fraction.toFixed(3)} ${stage}`);
    // The action runs inside the progress callback, so it takes effect before the updater sends
    // the command of that stage.
    for (const [words, act] of Object.entries(during)) if (stage.startsWith(words)) act();
  };
  return { stages, end: outcome(updater.update(address, firmware, onProgress), 120_000) };
}

/** What stands in a target for good: a version on trial is gone after a loss of power. */
async function versionAfterPowerLoss(address = 2) {
  const target = range.target(address);
  target.switchPower(false);
  target.switchPower(true);
  await vi.advanceTimersByTimeAsync(1000);
  return target.flash.version;
}

describe('new firmware for a target', () => {
  it('is written beside the old one, started, and confirmed', async () => {
    const { stages, end } = update();
    expect(await end).toBeUndefined();
    // The first chunk is about a ninth of the image: 0.03 + 0.92 / 9 gives 0.132 and 11%, the
    // second 0.234 and 22%.
    expect(stages.slice(0, 6)).toEqual([
      '0.000 Проверяю безопасное состояние…',
      '0.010 Перевожу мишень в загрузчик…',
      '0.020 Загрузчик 1.4.0; читаю слоты…',
      '0.030 Стираю неактивный slot…',
      '0.132 Передача firmware · 11%',
      '0.234 Передача firmware · 22%',
    ]);
    expect(stages.at(-1)).toBe('1.000 Обновление 1.18.0 подтверждено');
    expect(await versionAfterPowerLoss()).toEqual(updated);
    // A neighbour on the same bus must not have been touched.
    expect(range.target(3).flash.version).toEqual(old);
    expect(await update().end).toBeUndefined();
  });

  it('is the new or the old one, whichever answer of the target is lost', async () => {
    const ends = new Set<unknown>();
    // Each pass starts with a new hub and loses one answer, a step later than the pass before.
    for (let lost = 1; lost <= 19; lost += 1) {
      range = await connectToSeedHub();
      const target = range.target(2);
      const answer = target.answer.bind(target);
      let asked = 0;
      target.answer = (frame) => {
        asked += 1;
        // Set before the real answer is made, so that it applies to this very frame.
        if (asked === lost) target.loseReplies = 1;
        return answer(frame);
      };
      const failure = await update().end;
      ends.add(failure === undefined);
      // Gives the target time to leave the bootloader or to give up the trial before it is
      // examined.
      await vi.advanceTimersByTimeAsync(20_000);
      expect(target.online, `answer ${lost}`).toBe(true);
      expect(await versionAfterPowerLoss(), `answer ${lost}: ${failure}`).toEqual(
        failure === undefined ? updated : old,
      );
      range.hub.switchPower(false);
    }
    // Both endings must have occurred; otherwise the loop would have tested just one side of the
    // comparison above.
    expect(ends.size).toBe(2);
  });

  it('survives that the target restarts before it answers', async () => {
    const loseAnswer = () => {
      range.target(2).loseReplies = 1;
    };
    // These are the two commands after which the target restarts; the updater takes their missing
    // answers for a restart and goes on to look for the target.
    const { end } = update(2, { Перевожу: loseAnswer, 'Проверяю CRC': loseAnswer });
    expect(await end).toBeUndefined();
    expect(await versionAfterPowerLoss()).toEqual(updated);
  });

  // The three moments are before the bootloader is entered, in the middle of the transfer, and
  // after activation but before confirmation.
  it.each(['Перевожу', 'Передача firmware · 56%', 'Ожидаю запуск'])(
    'is the old one after the hub restarted at "%s", and can be tried again',
    async (stage) => {
      const restart = vi.fn(() => range.hub.restart());
      const { end } = update(2, { [stage]: restart });
      expect(await end).toBe('Подключение Target Hub изменилось во время обновления. Повторите опрос');
      expect(restart).toHaveBeenCalledOnce();
      await vi.advanceTimersByTimeAsync(20_000);
      expect(await versionAfterPowerLoss()).toEqual(old);
      // The restart ended the old session, and the updater does not open a new one by itself.
      await outcome(range.client.connectAndHandshake());
      expect(await update().end).toBeUndefined();
    },
  );

  it('is the old one when the new one does not start', async () => {
    range.target(2).flash.rollsBack = true;
    expect(await update().end).toBe('Новая прошивка не запустилась или выполнен rollback');
    expect(await versionAfterPowerLoss()).toEqual(old);
  });

  it('is not brought to a moving target', async () => {
    const target = range.target(2);
    target.drive.stop();
    target.drive.lower();
    expect(await update().end).toBe('OTA запрещена: мишень движется или имеет активную ошибку');
    // The refusal comes from the status check ahead of the bootloader, so the same target takes
    // the update once it has come to rest.
    await vi.advanceTimersByTimeAsync(20_000);
    expect(await update().end).toBeUndefined();
  });
});

describe('a target that comes back without its address', () => {
  it('gets it again', async () => {
    const target = range.target(1);
    // Address 1 is needed here: it is the one address the updater gives back.
    target.forgetsAddress = true;
    expect(await update(1).end).toBeUndefined();
    expect(target.address).toBe(1);
  });

  it('is never taken for another board fresh from the factory', async () => {
    const target = range.target(1);
    const stranger = newTarget(9);
    stranger.switchPower(true);
    const { end } = update(1, {
      'Ожидаю запуск': () => {
        target.switchPower(false);
        // The stranger runs the expected version in the expected slot, so nothing but its UID sets
        // it apart.
        Object.assign(stranger.flash, { slot: 1, versions: [updated, updated] });
        range.hub.bus.connect(stranger);
      },
    });
    expect(await end).toMatch(/^Мишень RS-485 №1 не отвечает\./);
    // It still has the factory address, which shows that it was not given the address of the
    // missing target.
    expect(stranger.address).toBe(0);
  });
});

it('a target whose release the hub did not hear takes the next firmware all the same', async () => {
  const fleet = range.client.session?.fleet ?? expect.fail();
  const really = fleet.setTargetOtaLock.bind(fleet);
  let isLost = true;
  fleet.setTargetOtaLock = async (address, locked) => {
    // Only the first release fails; locking and later releases reach the hub.
    if (locked || !isLost) return really(address, locked);
    isLost = false;
    throw new Error('lost');
  };
  const updater = new TargetFirmwareUpdater(range.client, simulatedBootWord);
  // Both rounds use one updater, because it is the updater that remembers the unreleased lock. The
  // first must succeed although its release fails.
  for (const _ of ['first', 'second']) {
    expect(await outcome(updater.update(2, firmware, () => {}))).toBeUndefined();
  }
});

it('nothing is sent to a target that somebody else has locked', async () => {
  const { session } = range.client;
  const refusal = new Error('busy');
  const command = session && vi.spyOn(session, 'command');
  if (session) vi.spyOn(session.fleet, 'setTargetOtaLock').mockRejectedValue(refusal);
  expect(await update().end).toBe('busy');
  // Not even the abort that follows a failed update may go out, since the lock is requested before
  // any of that work starts.
  expect(command).not.toHaveBeenCalled();
});
