/*
 * Drives the Bluetooth transport to a target hub against simulated hubs, with a fake clock that
 * moves only when a test advances it. The tests follow a connection from search, choice and
 * service check to use, loss and reconnection, and give attempts up at many moments. Results are
 * read as a value, an error message or "still waiting" within a span of time, so the numbers
 * passed along are the limits being tested. Two conditions recur: no link may be left behind, and
 * only an unexpected end counts as lost.
 */
import type { Peripheral, ServedCharacteristic } from '@sim/radio/peripheral';
import { describe, expect, it, vi } from 'vitest';
import type { BlePairingCompleted } from '@/core/bluetooth/pairing';
import { messageOf } from '@/core/errors';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { hubCapabilities, hubGatt } from '@/platform/hub-wire';
import { bleId } from '@/platform/ports';
import { TargetHubChoiceException } from '../../domain';
import { outcome } from '../../testing/connected-hub';
import { deviceText, fastChannel, type HubMake, HubPeripheral, pairingStatus } from '../../testing/hub-peripheral';
import { transportTo } from '../../testing/simulated-hub';
import { allRejected, severalHubs } from './candidates';

withFakeTime();

/**
 * The listener is attached before a test connects, so a disconnection during the very first
 * attempt would be counted too.
 */
function place(...hubs: readonly Peripheral[]) {
  const way = transportTo(hubs);
  const lost = vi.fn();
  way.transport.disconnections.listen(lost);
  return { ...way, lost };
}

function oneHub(make: Partial<HubMake> = {}) {
  const hub = new HubPeripheral({ id: 'hub', ...make });
  return { hub, ...place(hub) };
}

const connected = { remoteId: 'hub', rssi: -52 };
/**
 * Adds characteristics to those the hub serves anyway, so the basic contract stays complete.
 */
const serving = (add: (hub: HubPeripheral) => readonly ServedCharacteristic[]): Partial<HubMake> => ({
  table: (hub, served) => [...served, ...add(hub)],
});

describe('the way to a hub', () => {
  it('is found, carries values both ways, and says how long they may be', async () => {
    const { hub, transport } = oneHub(serving(() => [fastChannel()]));
    const heard: string[] = [];
    transport.resultNotifications.listen((value) => heard.push(`result ${value}`));
    transport.eventNotifications.listen((value) => heard.push(`event ${value}`));
    // Two calls made together share one attempt and both get its result, instead of competing for
    // the hub.
    const attempts = [transport.connect(), transport.connect()];
    expect(await outcome(Promise.all(attempts))).toEqual([connected, connected]);

    // A fast firmware chunk may hold 178 bytes, 4 fewer than a command with its 182. One byte more
    // is refused for each below, with the offending argument named.
    expect([transport.maximumWriteLength, transport.maximumFastOtaPayloadLength]).toEqual([182, 178]);
    await outcome(transport.writeCommand(Uint8Array.of(5)));
    expect(hub.written).toEqual([Uint8Array.of(5)]);
    expect(await outcome(transport.readLastEvent())).toEqual(Uint8Array.of(1, 2));
    await expect(transport.writeCommand(new Uint8Array(183))).rejects.toMatchObject({ argument: 'value.length' });
    await expect(transport.writeFastOtaChunk(new Uint8Array(179), 0)).rejects.toMatchObject({
      argument: 'bytes.length',
    });
    // Event and result arrive on separate streams, and the expectation also fixes that they are
    // heard in the order in which the hub sent them.
    hub.report({ service: hubGatt.service, uuid: hubGatt.event }, Uint8Array.of(1));
    hub.report({ service: hubGatt.service, uuid: hubGatt.result }, Uint8Array.of(2));
    await vi.advanceTimersByTimeAsync(10);
    expect(heard).toEqual(['event 1', 'result 2']);
  });

  it('ends once when the hub is lost, and is found again without a search', async () => {
    const { hub, central, transport, lost } = oneHub();
    await outcome(transport.connect());
    // Accepting the hub makes it the known one, which later allows a connection without searching.
    transport.acceptCurrentCandidate();
    hub.dropLink();
    await vi.advanceTimersByTimeAsync(10);
    // With the link gone the write limit falls back to 20 bytes, so no length agreed with the
    // former connection stays in use.
    expect([lost.mock.calls.length, transport.maximumWriteLength]).toEqual([1, 20]);
    await expect(transport.writeCommand(Uint8Array.of(1))).rejects.toThrow('Target Hub is not ready');

    // The scan is stopped and the limit is 500 ms, so the hub has to be reached through what is
    // known of it. The wanted disconnect afterwards must leave the count of losses at 1.
    await central.stopScan();
    expect(await outcome(transport.connect(), 500)).toMatchObject(connected);
    await outcome(transport.disconnect());
    expect([lost.mock.calls.length, hub.connected]).toEqual([1, false]);
  });

  it('is looked for afresh when the known hub does not answer, and left for a moment to whoever may have lost it', async () => {
    const { hub, transport } = oneHub();
    await outcome(transport.connect());
    transport.acceptCurrentCandidate();
    await outcome(transport.disconnect());
    hub.moveInRange(false);
    // The known hub is out of range, so the direct attempt gives up within 3.1 seconds. The next
    // one searches and is still waiting after 20.
    expect(await outcome(transport.connect(), 3100)).toBe('timeout');
    expect(await outcome(transport.connect(), 20_000)).toBe('still waiting');
    hub.moveInRange(true);
    // The hub is back in range but is not taken during the first 5 seconds; the connection comes
    // within the 2 seconds after that.
    expect(await outcome(transport.connect(), 5000)).toBe('still waiting');
    expect(await outcome(transport.connect(), 2000)).toMatchObject(connected);
  });

  it('leads to the hub that was not rejected', async () => {
    const { rules, transport } = place(new HubPeripheral({ id: 'A' }), new HubPeripheral({ id: 'B' }));
    // With this rule off, two hubs in range end in a request to decide between them. With it on,
    // they are tried one after the other.
    rules.bound = false;
    expect(await outcome(transport.connect())).toBe(severalHubs);
    rules.bound = true;
    // Rejecting a hub lasts beyond the disconnect, so successive attempts give A, then B, then the
    // error that all were rejected. Resetting the rejections makes A available again.
    const next = async () => {
      const peripheral = (await outcome(transport.connect())) as { remoteId?: string } | string;
      transport.rejectCurrentCandidate();
      await outcome(transport.disconnect());
      return typeof peripheral === 'string' ? peripheral : peripheral.remoteId;
    };
    expect([await next(), await next(), await next()]).toEqual(['A', 'B', allRejected]);
    transport.resetRejectedCandidates();
    expect(await next()).toBe('A');
  });

  it('leads at once to the one that somebody has just chosen, whatever is known of others', async () => {
    const { central, rules, transport } = place(new HubPeripheral({ id: 'A' }), new HubPeripheral({ id: 'B' }));
    await outcome(transport.connect());
    transport.acceptCurrentCandidate();
    await outcome(transport.disconnect());
    rules.bound = false;
    const choose = vi.spyOn(central, 'chooseDevice');
    // A is the known hub and two hubs are in range without a binding, yet the chosen one is
    // reached within 300 ms. Choosing A in the second round also shows that an explicit choice
    // wins over the connection to B.
    for (const id of ['B', 'A']) {
      transport.rejectCurrentCandidate();
      choose.mockResolvedValueOnce(bleId(id));
      expect(await transport.chooseHub()).toBe(true);
      expect(await outcome(transport.connect(), 300)).toMatchObject({ remoteId: id });
      choose.mockResolvedValueOnce(bleId(id));
      // Choosing the hub that is already connected answers false, as there is nothing to change.
      expect(await transport.chooseHub()).toBe(false);
    }
  });

  it('is asked for at once where the machine knows no hub and does not search', async () => {
    const { central, transport } = place();
    vi.spyOn(central, 'searches', 'get').mockReturnValue(false);
    // The expectation is attached before the clock moves; otherwise the rejection would happen
    // with nobody handling it.
    const refusal = expect(transport.connect()).rejects.toBeInstanceOf(TargetHubChoiceException);
    await vi.advanceTimersByTimeAsync(3100);
    await refusal;
  });

  it('waits for Bluetooth, but not for ever', async () => {
    const { central, transport } = oneHub();
    central.switchAdapter('off');
    // With the adapter off an attempt ends after about 15 seconds. The second one is still alive
    // at 10 seconds and goes on by itself once Bluetooth is switched on.
    expect(await outcome(transport.connect(), 15_100)).toBe('timeout');
    const attempt = transport.connect();
    expect(await outcome(attempt, 10_000)).toBe('still waiting');
    central.switchAdapter('on');
    expect(await outcome(attempt)).toMatchObject(connected);
  });
});

describe('an attempt that is given up', () => {
  it('ends at once while it listens for hubs', async () => {
    const { transport } = place();
    const attempt = transport.connect();
    expect(await outcome(attempt, 5000)).toBe('still waiting');
    // Not awaited, because the point is that the pending attempt ends within 10 ms of the call.
    void transport.disconnect();
    expect(await outcome(attempt, 10)).toBe('Target Hub connection cancelled');
  });

  it('leaves no link behind, whenever it is given up', async () => {
    const { hub, transport, lost } = oneHub();
    // Gives up at 125 moments, 20 ms apart, so that the cancellation meets the different stages of
    // connecting. The answer delay of 100 ms stretches these stages enough for several steps to
    // fall into them.
    for (let afterMs = 0; afterMs < 2500; afterMs += 20) {
      hub.faults.answerDelayMs = 100;
      const attempt = transport.connect();
      const early = await outcome(attempt, afterMs);
      const end = transport.disconnect();
      // An attempt that had already finished is simply disconnected; only one still under way has
      // to report the cancellation.
      if (early === 'still waiting') expect(await outcome(attempt)).toBe('Target Hub connection cancelled');
      await outcome(end);
      // Leaves twice the answer delay for late answers, which must not bring the link back.
      await vi.advanceTimersByTimeAsync(200);
      expect([hub.connected, transport.maximumWriteLength]).toEqual([false, 20]);
    }
    // Giving up is the caller's own wish, so not one of the rounds may be announced as a lost hub.
    expect(lost).not.toHaveBeenCalled();
    hub.faults.answerDelayMs = 0;
    expect(await outcome(transport.connect())).toMatchObject(connected);
  });

  it('ends with the transport', async () => {
    const { hub, transport } = oneHub();
    hub.faults.answerDelayMs = 100;
    const attempt = transport.connect().catch(messageOf);
    // Waits until the link is up but the attempt is not finished, so that disposing has a real
    // link to close.
    while (!hub.connected) await vi.advanceTimersByTimeAsync(10);
    await outcome(transport.dispose());
    expect(await attempt).toBe('Target Hub connection cancelled');
    expect([hub.connected, transport.resultNotifications.closed]).toEqual([false, true]);
    expect(await outcome(transport.connect())).toBe('Target Hub transport is disposed');
  });
});

describe('a device of the board fleet', () => {
  it('is not used', async () => {
    const { boards, transport, hub } = oneHub();
    // The hub belongs to the board fleet before the search begins, so it is passed over as a
    // candidate and no link is made.
    boards.add('hub');
    expect(await outcome(transport.connect())).toBe(allRejected);
    expect(hub.connected).toBe(false);
  });

  it('keeps its link when the fleet takes it over during the attempt', async () => {
    const { boards, transport, hub } = oneHub();
    hub.faults.answerDelayMs = 200;
    const attempt = transport.connect();
    while (!hub.connected) await vi.advanceTimersByTimeAsync(10);
    // Ownership changes after the link was made and before the attempt ends; the answer delay of
    // 200 ms keeps that gap open. The attempt must fail, but the link now serves the fleet, so
    // even the disconnect that follows has to leave it standing.
    boards.add('hub');
    expect(await outcome(attempt)).toBe('Peripheral is owned by the drive controller');
    await outcome(transport.disconnect());
    expect(hub.connected).toBe(true);
  });
});

describe('what a hub serves', () => {
  const without = (uuid: string) => ({
    table: (_: HubPeripheral, served: readonly ServedCharacteristic[]) => served.filter((one) => one.uuid !== uuid),
  });

  // The rows go from coarse to fine: the service is absent, one characteristic is absent, and
  // everything is there but cannot notify. A refused hub must also be disconnected, or it would
  // stay occupied.
  it.each<[string, Partial<HubMake>]>([
    ['Kelo Target service not found', { table: () => [deviceText(hubGatt.modelNumber, 'Lamp')] }],
    ['Kelo Target GATT contract is incomplete', without(hubGatt.command)],
    [
      'Kelo Target GATT properties do not match BLE v1',
      { table: (_, served) => served.map((one) => ({ ...one, can: { ...one.can, notify: false } })) },
    ],
  ])('is refused with "%s"', async (message, make) => {
    const { hub, transport } = oneHub(make);
    expect(await outcome(transport.connect())).toBe(message);
    expect(hub.connected).toBe(false);
  });

  it('is asked for again when the phone remembers an older firmware', async () => {
    const updated = serving(() => [fastChannel()]);
    const { hub, transport } = oneHub({ ...updated, capabilities: 0x1f | hubCapabilities.fastFirmware });
    // Shortens the list of services that the phone has kept from the last connection, while the
    // hub itself goes on serving the full one.
    const remember = (uuids: readonly string[]) => {
      hub.remembered = hub.remembered?.filter(({ uuid }) => uuids.includes(uuid));
    };
    await outcome(transport.connect());
    await outcome(transport.disconnect());
    // An empty remembered list is recovered from within the same attempt.
    remember([]);
    expect(await outcome(transport.connect())).toMatchObject(connected);
    await outcome(transport.disconnect());
    // The four basic characteristics are there, but the fast channel that the hub's capabilities
    // announce is missing. This attempt ends with a message about refreshing, and the next one
    // finds the channel and its 178 bytes.
    remember([hubGatt.info, hubGatt.command, hubGatt.result, hubGatt.event]);
    expect(await outcome(transport.connect())).toBe('Обновляю кэш сервисов Target Hub после установки OTA');
    expect(await outcome(transport.connect())).toMatchObject(connected);
    expect(transport.maximumFastOtaPayloadLength).toBe(178);
  });

  it('tells who made it, as far as that can be read', async () => {
    // The revision is trimmed to 1.2.0, while the model name with a line break in it is left out
    // without failing the whole reading.
    const texts = [deviceText(hubGatt.firmwareRevision, ' 1.2.0 '), deviceText(hubGatt.modelNumber, 'Hub\n2')];
    const { transport } = oneHub(serving(() => texts));
    await outcome(transport.connect());
    expect(await outcome(transport.readDeviceInformation())).toEqual({ firmwareRevision: '1.2.0' });
  });
});

describe('a hub that wants to be paired', () => {
  const secured: Partial<HubMake> = {
    // The info characteristic demands pairing on use, which is what sets pairing off during the
    // connection.
    table: (hub, served) => [
      ...served.map((one) => (one.uuid === hubGatt.info ? { ...one, secured: 'use' as const } : one)),
      pairingStatus(hub),
    ],
  };

  it('is paired once and known from then on', async () => {
    const { hub, transport } = oneHub(secured);
    const paired: BlePairingCompleted[] = [];
    transport.pairingCompletedEvents.listen((event) => paired.push(event));
    expect(await outcome(transport.connect())).toMatchObject(connected);
    await outcome(transport.disconnect());
    expect(await outcome(transport.connect())).toMatchObject(connected);
    // Two connections give a single pairing event, since the second relies on the bond that both
    // sides have kept.
    expect(paired).toEqual([{ remoteId: 'hub', displayName: 'Kelo Target 7', kind: 'targetHub' }]);
    expect(hub.bonds).toEqual({ phone: true, device: true });
  });

  it('is no longer taken for granted when it knows another phone instead', async () => {
    const { hub, transport } = oneHub(secured);
    await outcome(transport.connect());
    transport.acceptCurrentCandidate();
    await outcome(transport.disconnect());
    // The phone has lost its bond while the hub still has one, so pairing cannot be taken for
    // granted and the attempt is refused.
    hub.bonds.phone = false;
    await expect(outcome(transport.connect())).resolves.toContain('phoneBondMissing');
    expect(hub.connected).toBe(false);
    transport.resetRejectedCandidates();
    hub.bonds.device = false;
    hub.moveInRange(false);
    // A known hub out of range ends in a timeout after about 3 seconds. Waiting on for 10 shows
    // that this one is no longer known and is searched for afresh.
    expect(await outcome(transport.connect(), 10_000)).toBe('still waiting');
  });
});
