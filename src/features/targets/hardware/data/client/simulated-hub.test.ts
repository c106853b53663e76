/*
 * Runs a client against a `SimulatedHub` with its own targets, so that whole exchanges are tested,
 * from finding the hub to recovering from lost answers and restarts. Each test gets a new range
 * and a session on it, under hurried time. Tests reach past the session through `range` to hit a
 * target, switch it off or disturb the channel, then look at what the session reports.
 */
import { hurryTime } from '@sim/testing/hurry-time';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { pollUntil, sleep } from '@/core/async';
import { TimeoutError } from '@/core/errors';
import { hubEventCodes, TargetStatus, targetCommands } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../data/client/hub-session';
import { TargetCommandException, TargetHubSessionEndedException, TargetLighting, TargetPlacement } from '../../domain';
import { SimulatedHub } from '../../testing/simulated-hub';

let range: SimulatedHub;
let session: TargetHubSession;
let endHurry: () => void;
beforeEach(async () => {
  endHurry = hurryTime();
  range = new SimulatedHub();
  session = await range.client.connectAndHandshake();
});
afterEach(async () => {
  // The range ends first, while time is still hurried; the order is the reverse of `beforeEach`.
  await range.end();
  endHurry();
});

/**
 * `find` turns an answer that is not done into `undefined`, on which the polling goes on, and
 * otherwise gives the answer itself. Without a done answer it gives up after 3 s.
 */
const polled = <T>(ask: () => Promise<T>, done: (answer: T) => boolean) =>
  pollUntil(async () => [await ask()].find(done), { everyMs: 20, withinMs: 3000 });

it('finds the hub, reads its targets and its clock', async () => {
  expect(session.firmwareRevision).toBe(range.hub.flash.version);
  expect((await session.fleet.getHubFleetInfo()).serialNumber).toBe('KTH-0001');
  await session.fleet.setAutomation();
  const page = await polled(
    () => session.fleet.getInventoryPage(0),
    ({ state }) => state === 2,
  );
  // The cursor of the first page leads to the rest; the two together must give the five addresses
  // once each, in order.
  const rest = await session.fleet.getInventoryPage(page.nextCursor);
  expect([...page.records, ...rest.records].map(({ address }) => address)).toEqual([1, 2, 3, 4, 5]);

  const clock = {
    // A getter, because the clock is read at sending and again at receipt; a fixed number would
    // make the round trip 0.
    get nowUs() {
      return Math.round(performance.now() * 1000);
    },
  };
  const { phoneReceiveUs, phoneSendUs } = await session.fleet.synchronizeHubClock(clock, 1);
  expect(phoneReceiveUs - phoneSendUs).toBeLessThan(40_000);
});

it('turns everything that a target keeps, and hears it fall', async () => {
  const { targets } = session;
  const configuration = await targets.getConfiguration(3);
  await targets.setConfiguration(3, configuration.updating('motorLowerSpeedSps', 700));
  expect((await targets.getConfiguration(3)).value('motorLowerSpeedSps')).toBe(700);
  const light = new TargetLighting({ front: 255, red: 1, green: 2, blue: 3 });
  expect(await targets.setLighting(3, light)).toEqual(light);
  const place = new TargetPlacement({ cabinet: 2, shelf: 1, position: 3 });
  expect(await targets.setLocation(3, place)).toEqual(place);
  expect(await targets.setLocation(3, undefined)).toBeUndefined();
  const { uid } = range.target(3);
  // Sent to address 0, the change is taken by the target with this UID, which moves from 3 to 30.
  // The second change, from 30 to 30, is confirmed at the new address, and address 3 no longer
  // answers.
  await targets.setAddressByUid(0, { uid, newAddress: 30, expectedOldAddress: 3 });
  await targets.setAddressByUid(30, { uid, newAddress: 30, expectedOldAddress: 30 });
  expect(await session.tryCommand(3, targetCommands.getInfo, 100)).toBeUndefined();

  const events = vi.fn();
  range.client.events.listen(({ code }) => events(code));
  await session.fleet.setAutomation();
  range.target(30).drive.hit();
  await vi.waitFor(() => expect(events).toHaveBeenCalledWith(hubEventCodes.journalV2));
  const status = await session.command(30, targetCommands.getStatus);
  expect(TargetStatus.fromStatusPayload(status.payload).raised).toBe(false);
});

it('calibrates a target in seconds; a stop breaks it off', async () => {
  const { targets } = session;
  await targets.startHallAutoCalibration(1);
  // Waits for any end, so a failed run shows its state in the next check; the speed run below
  // waits for `complete` and would use up its 3 s instead.
  const hall = await polled(
    () => targets.getHallAutoCalibration(1),
    ({ state }) => state !== 'running',
  );
  expect(hall.state).toBe('complete');
  expect((await targets.getHallCalibration(1)).stageFlags).toBe(15);
  await targets.startMotorSpeedCalibration(1);
  const speed = await polled(
    () => targets.getMotorSpeedCalibration(1),
    ({ state }) => state === 'complete',
  );
  expect((await targets.getConfiguration(1)).value('motorMaxSpeedSps')).toBe(speed.selectedSpeed);
  // This second run is stopped before it is done and must then report `aborted`.
  await targets.startMotorSpeedCalibration(1);
  await session.command(1, targetCommands.stop);
  expect((await targets.getMotorSpeedCalibration(1)).state).toBe('aborted');
});

describe('when something goes wrong', () => {
  it('a lost answer is asked for again, without moving the target twice', async () => {
    // The first answer is lost, so after 300 ms the command is sent again. The count of cycles,
    // taken beforehand, may still rise by just one.
    range.hub.channel.loseResults = 1;
    const cycles = range.target(1).drive.lifetimeCycles;
    await session.command(1, targetCommands.cycle, { payload: Uint8Array.of(1, 0), resultTimeoutMs: 300 });
    await vi.waitFor(() => expect(range.target(1).drive.busy).toBe(false));
    expect(range.target(1).drive.lifetimeCycles).toBe(cycles + 1);
  });

  it('a damaged answer is asked for again', async () => {
    range.hub.channel.spoilResults = 1;
    const reply = await session.command(1, targetCommands.getInfo, { resultTimeoutMs: 200 });
    expect(reply.payload).toHaveLength(22);
  });

  it('silence ends a request, a refusal tells why', async () => {
    range.target(2).switchPower(false);
    await expect(session.command(2, targetCommands.raise)).rejects.toMatchObject({ gatewayStatus: 'timeout' });
    await expect(session.command(1, 99)).rejects.toBeInstanceOf(TargetCommandException);
    // Here nothing is heard from the hub, and without a resend the wait of 50 ms ends in a
    // `TimeoutError`. For target 2 the hub did answer, with the status `timeout`.
    range.hub.channel.loseResults = 2;
    const lost = session.command(1, targetCommands.raise, { resultTimeoutMs: 50, resend: false });
    await expect(lost).rejects.toBeInstanceOf(TimeoutError);
  });

  it('a restart of the hub ends the session at once; the next one finds it again', async () => {
    // The expectation is in place before the restart, so the rejection is caught. The task would
    // sleep for a minute; it is the end of the session that breaks it off.
    const waiting = expect(session.run(() => sleep(60_000))).rejects.toBeInstanceOf(TargetHubSessionEndedException);
    range.hub.restart();
    await waiting;
    const next = await range.client.connectAndHandshake();
    expect(next.info.bootId).not.toBe(session.info.bootId);
  });

  it('services that the tablet remembers from an older hub are read anew', async () => {
    const { radio } = range.hub;
    const reconnect = async () => {
      await range.client.disconnect();
      return range.client.connectAndHandshake();
    };
    radio.remembered = [];
    await reconnect();
    // Leaves out the entries that can neither be read, nor notify, nor be written. The first
    // attempt then fails with the message about the cache, and the next one finds the fast way for
    // firmware again.
    radio.remembered = radio.services.filter(({ can }) => can.read || can.notify || can.write);
    await expect(reconnect()).rejects.toThrow('Обновляю кэш сервисов Target Hub после установки OTA');
    expect((await reconnect()).firmware.maximumFastHubOtaPayloadLength).toBe(178);
  });
});
