/*
 * Runs batches against a fake hub under fake time. The table test takes a batch, lets something
 * happen to the hub and checks which devices were installed, how they ended and what is reported;
 * the other tests cover a broken link, the check before the start, the estimates, the stages and
 * the wording of times. outdatedHub supplies the common state, and its firmware calls are mocks
 * that a test can override for the next call.
 */
import { expect, it, vi } from 'vitest';
import { elapsed, remaining } from '@/core/text';
import { instantFromMs } from '@/core/time/instant';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { bleId } from '@/platform/ports';
import { FirmwareSiteException, TargetFirmwareRelease, TargetHubException } from '../../../hardware/domain';
import { FakeTargetHub, hubSession, targetNode } from '../../../hardware/testing/fake-target-hub';
import { BatchProgress, stageOf } from './batch-progress';
import { availableBatch, type FirmwareBatch, isStillAvailable } from './firmware-batch';
import { installBatch } from './install-batch';

withFakeTime();

const release = (kind: 'target' | 'hub', version: string) =>
  new TargetFirmwareRelease({
    kind,
    hardware: kind,
    version,
    url: `https://range.test/${version}`,
    sizeBytes: 2048,
    sha256: 'a'.repeat(64),
    channel: 'stable',
    publishedAt: undefined,
  });

/** Two targets and their hub, all with an older version. */
function outdatedHub(): FakeTargetHub {
  const hub = new FakeTargetHub([1, 2].map((address) => targetNode({ address })));
  // Looked up at each call, so a target that a test takes offline later loses its offer by itself.
  hub.firmware.offers.targetFirmwareUpdate.mockImplementation((address) =>
    hub.targets.nodes.get(address)?.online ? release('target', '1.5.0') : undefined,
  );
  hub.show({ offers: { checkedAt: instantFromMs(1), hubFirmwareUpdate: release('hub', '2.2.0') } });
  return hub;
}

function batchOf(hub: FakeTargetHub): FirmwareBatch {
  const batch = availableBatch(hub);
  if (!batch) throw new Error('Nothing to update');
  return batch;
}

const otherBoard = targetNode({ uid: 'AB'.repeat(12) });
const updated = targetNode({ firmwareMinor: 5 });
const refusal = new TargetHubException('Нет ответа');

// Each row is a name, what happens between asking and installing, and the expected end.
// `installed` lists the addresses passed to installFirmwareRelease, with undefined for the hub; a
// device turned away before that call is missing there. A refused call leaves the session as it
// was, so it is not repeated.
it.each<
  [string, (hub: FakeTargetHub) => void, { installed: (number | undefined)[]; outcomes: string; failures: string[] }]
>([
  ['all succeed', () => {}, { installed: [1, 2, undefined], outcomes: 'completed completed completed', failures: [] }],
  [
    'a target fails',
    (hub) => hub.firmware.installFirmwareRelease.mockRejectedValueOnce(refusal),
    { installed: [1, 2], outcomes: 'failed completed skipped', failures: ['Мишень №1-1-1: Нет ответа'] },
  ],
  [
    'the site is out of reach',
    (hub) => hub.firmware.installFirmwareRelease.mockRejectedValueOnce(new FirmwareSiteException()),
    {
      installed: [1],
      outcomes: 'failed skipped skipped',
      failures: ['Сайт с прошивками недоступен. Проверьте интернет: обновление будет предложено снова.'],
    },
  ],
  [
    'an installation does not take place',
    (hub) => hub.firmware.installFirmwareRelease.mockResolvedValueOnce(false),
    { installed: [1, 2], outcomes: 'failed completed skipped', failures: ['Мишень №1-1-1: обновление не выполнено'] },
  ],
  [
    'another board stands at the address',
    (hub) => hub.showTargets([otherBoard, targetNode({ address: 2 })]),
    {
      installed: [2],
      outcomes: 'failed completed skipped',
      failures: ['Мишень №1-1-1: плата на адресе RS-485 изменилась'],
    },
  ],
  [
    'a target was updated elsewhere',
    (hub) => {
      // The batch was taken before, so it still contains this target. The single undefined answer
      // is used up by install's lookup for address 1, which then finds the wanted version present
      // and completes without a call.
      hub.showTargets([updated, targetNode({ address: 2 })]);
      hub.firmware.offers.targetFirmwareUpdate.mockReturnValueOnce(undefined);
    },
    { installed: [2, undefined], outcomes: 'completed completed completed', failures: [] },
  ],
  [
    'a target went offline',
    (hub) => hub.showTargets([targetNode(), targetNode({ address: 2, online: false })]),
    {
      installed: [1],
      outcomes: 'completed failed skipped',
      failures: ['Мишень №1-1-2: обновление больше недоступно'],
    },
  ],
  [
    'the hub is replaced after the first target',
    (hub) =>
      hub.firmware.installFirmwareRelease.mockImplementationOnce(async () => {
        // The other remoteId is what matters: a new session with the old one would pass as the
        // same hub reconnected.
        const peripheral = { remoteId: bleId('C4:5B:BE:00:10:02'), rssi: -50 };
        hub.show({ link: { session: { ...hubSession(), peripheral } } });
        return true;
      }),
    {
      installed: [1],
      outcomes: 'completed failed skipped',
      failures: ['Мишень №1-1-2: подключён другой Target Hub'],
    },
  ],
])('%s', async (_, happen, { installed, outcomes, failures }) => {
  const hub = outdatedHub();
  const batch = batchOf(hub);
  const progress = new BatchProgress(hub, batch.offers);
  happen(hub);
  await installBatch(hub, batch, progress);
  expect(hub.firmware.installFirmwareRelease.mock.calls.map(([, order]) => order?.targetAddress)).toEqual(installed);
  expect(progress.items.map(({ outcome }) => outcome).join(' ')).toBe(outcomes);
  expect(progress.failures).toEqual(failures);
});

it('a link that is back soon costs no target its update, and whoever ends the batch lets the present one finish', async () => {
  const hub = outdatedHub();
  const batch = batchOf(hub);
  const progress = new BatchProgress(hub, batch.offers);
  // The session is gone before the error is thrown, so installDespiteBreaks takes it for a broken
  // link and waits; 100 seconds lie within its limit of 120.
  hub.firmware.installFirmwareRelease.mockImplementationOnce(async () => {
    hub.show({ link: { session: undefined, phase: 'reconnecting' } });
    setTimeout(() => hub.show({ link: { session: hubSession(), phase: 'ready' } }), 100_000);
    throw refusal;
  });
  // Used by the second attempt at the first target, not by the second target. The stop comes while
  // it runs, so it still completes and the rest is skipped.
  hub.firmware.installFirmwareRelease.mockImplementationOnce(async () => {
    progress.stopAfterCurrent();
    return true;
  });
  const work = installBatch(hub, batch, progress);
  // The work is not awaited before the clock moves, since its waits depend on fake timers. 101
  // seconds cover the return at 100 and a further poll half a second later.
  await vi.advanceTimersByTimeAsync(101_000);
  await work;
  expect(progress.items.map(({ outcome }) => outcome).join(' ')).toBe('completed skipped skipped');
  expect(progress.succeeded).toBe(false);
});

it('a batch may start only while the same devices of the same session need it', () => {
  const hub = outdatedHub();
  const batch = batchOf(hub);
  expect(batch.signature).toMatch(
    /^KTH-0001\|1:0{23}1:1\.4\.0>1\.5\.0\|2:0{23}2:1\.4\.0>1\.5\.0\|hub:-:2\.1\.26>2\.2\.0$/,
  );
  expect(isStillAvailable(hub, batch)).toBe(true);
  const lease = hub.maintenanceGate.acquire('board');
  expect(isStillAvailable(hub, batch)).toBe(false);
  lease.release();
  hub.showTargets([targetNode(), targetNode({ address: 2, online: false })]);
  expect(isStillAvailable(hub, batch)).toBe(false);
  // Both targets are back and the signature fits again, so only the new session object makes the
  // last check fail.
  hub.showTargets([1, 2].map((address) => targetNode({ address })));
  hub.show({ link: { session: hubSession() } });
  expect(isStillAvailable(hub, batch)).toBe(false);
});

it('estimates follow the steps of an update, never go back and learn from the devices before', () => {
  const hub = outdatedHub();
  const [first, second] = batchOf(hub).offers;
  if (!first || !second) throw new Error('Two targets are needed');
  const progress = new BatchProgress(hub, [first, second]);
  progress.start(first);
  hub.show({ firmware: { release: { address: 1, progress: 0.5 } } });
  expect(progress.overall).toBeCloseTo(1.5 / 90);
  // 45 - 1.5 seconds for the first target and 45 for the second make 88.5, rounded up.
  expect(progress.remainingSeconds).toBe(89);
  hub.show({ firmware: { release: { address: 1 }, transfer: { fraction: 0.5, stage: '' } } });
  // Download 3 and start 4 are over, and 0.47 of the 0.92 wide transfer step is done: about 24.4
  // of 90 seconds.
  expect(progress.overall).toBeCloseTo((3 + 4 + (34 * 0.47) / 0.92) / 90);
  const { overall } = progress;
  // Now only the release is left, which measures as 3 of 45 seconds; the higher value must remain.
  hub.show({ firmware: { transfer: undefined } });
  expect(progress.overall).toBe(overall);

  vi.advanceTimersByTime(70_000);
  hub.show({ firmware: { release: undefined } });
  progress.end(first, 'completed');
  // The first target's 70 seconds now serve as the expectation for both, so 70 of 140 are done.
  expect(progress.overall).toBeCloseTo(0.5);
  expect(progress.remainingSeconds).toBe(70);
  progress.start(second);
  // Eight seconds are too few for a sample but still count as elapsed: 70 + 8 = 78.
  vi.advanceTimersByTime(8000);
  progress.end(second, 'failed');
  progress.finish(['']);
  expect([progress.overall, progress.remainingSeconds, progress.elapsedSeconds]).toEqual([1, 0, 78]);
});

// The columns are the status, the transferred fraction, the stage and the part. Capitals in one
// row check that case does not matter, and 45% next to 0.5 that the number in the text wins.
it.each([
  ['Скачиваю 1.5.0 с сайта…', undefined, 0, undefined],
  ['Передача firmware · 45%', 0.5, 1, 0.45],
  ['Стираю неактивный slot…', 0.03, 1, 0.03],
  ['ОЖИДАЮ ЗАПУСК новой прошивки…', 0.98, 2, undefined],
  ['Проверяю CRC и активирую trial slot…', 0.96, 3, undefined],
  ['Проверяю безопасное состояние…', 0, 1, 0],
  ['Обновление 1.5.0 подтверждено', 1, 3, undefined],
])('the stage of "%s"', (status, fraction, stage, part) => {
  const hub = new FakeTargetHub();
  hub.show({ firmware: { transfer: fraction === undefined ? undefined : { fraction, stage: status } } });
  expect(stageOf(hub, status)).toEqual({ stage, part });
});

it('times are told roughly', () => {
  // 62 goes down to 60 and 63 up to 65, the nearest five seconds. 90 000 seconds would be 1500
  // minutes, yet the text stops at 1440, one day.
  expect([9, 44, 62, 63, 90_000].map(remaining)).toEqual([
    'меньше 10 сек',
    '≈ 45 сек',
    '≈ 1 мин',
    '≈ 1 мин 5 сек',
    '≈ 1440 мин',
  ]);
  expect([0, 59, 61].map(elapsed)).toEqual(['1 сек', '59 сек', '2 мин']);
});
