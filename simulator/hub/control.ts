/*
 * Lets the page and the tests read and change the simulated hubs. `controlHubs` finds the hub by
 * its path, has `carryOut` apply the posted body through one of the two control tables, and
 * answers with the hub's whole state. The tables write straight into the live objects, and
 * `hubState` reads the same objects, so an answer to a change already contains it.
 */
import { hexUpper } from '@/core/bytes';
import { hubGatt } from '@/platform/hub-wire';
import { type Controls, carryOut } from '../controls';
import { refuse } from '../server/server-error';
import { newTarget } from './seed-hub';
import type { VirtualTarget } from './target/virtual-target';
import { hubVariants, type VirtualHub } from './virtual-hub';

type Json = Readonly<Record<string, unknown>>;

const staleServices = ['none', 'noFastFirmware', 'noHubService'] as const;

/**
 * Each key is a name that a posted body may use. A handler reads its value through `flag`, `int`
 * or `oneOf` before it touches the hub, so a value of the wrong kind is refused with nothing
 * changed by that handler.
 */
const hubControls: Controls<VirtualHub> = {
  variant: (hub, value, name) => hub.fit(value.oneOf(name, hubVariants)),
  // `Object.assign` alters the radio's own bonds object in place and leaves the device's side of
  // the bond as it was.
  phoneBond: ({ radio }, value, name) => Object.assign(radio.bonds, { phone: value.flag(name) }),
  hubBond: ({ radio }, value, name) => Object.assign(radio.bonds, { device: value.flag(name) }),
  staleServices: (hub, value, name) => rememberWrongly(hub, value.oneOf(name, staleServices)),
  notConnectable: ({ radio }, value, name) => Object.assign(radio.faults, { notConnectable: value.flag(name) }),
  // A count and not a switch: it sets how many are still to be lost, replacing the number that was
  // there, and 0 ends the fault.
  loseWrites: ({ radio }, value, name) => Object.assign(radio.faults, { loseWrites: value.int(name, { min: 0 }) }),
  loseAnswers: ({ radio }, value, name) => Object.assign(radio.faults, { loseAnswers: value.int(name, { min: 0 }) }),
  answerDelayMs: ({ radio }, value, name) =>
    Object.assign(radio.faults, { answerDelayMs: value.int(name, { min: 0, max: 60_000 }) }),
  loseResults: ({ channel }, value, name) => Object.assign(channel, { loseResults: value.int(name, { min: 0 }) }),
  spoilResults: ({ channel }, value, name) => Object.assign(channel, { spoilResults: value.int(name, { min: 0 }) }),
  rollsBack: ({ flash }, value, name) => Object.assign(flash, { rollsBack: value.flag(name) }),
  power: (hub, value, name) => hub.switchPower(value.flag(name)),
  inRange: ({ radio }, value, name) => radio.moveInRange(value.flag(name)),
  // An act and not a lasting setting: `true` drops the link once, while `false` is accepted and
  // does nothing. `reboot` and a target's `hit` work the same way.
  dropLink: ({ radio }, value, name) => value.flag(name) && radio.dropLink(),
  reboot: (hub, value, name) => value.flag(name) && hub.restart(),
};

/**
 * The same scheme for a single target. The faults sit on the part that they concern, such as the
 * drive, the sensor or the flash, and `targetState` reports several of them back.
 */
const targetControls: Controls<VirtualTarget> = {
  jam: ({ drive }, value, name) => Object.assign(drive, { jammed: value.flag(name) }),
  sensorBroken: ({ hall }, value, name) => Object.assign(hall, { broken: value.flag(name) }),
  loseReplies: (target, value, name) => Object.assign(target, { loseReplies: value.int(name, { min: 0 }) }),
  rollsBack: ({ flash }, value, name) => Object.assign(flash, { rollsBack: value.flag(name) }),
  forgetsAddress: (target, value, name) => Object.assign(target, { forgetsAddress: value.flag(name) }),
  power: (target, value, name) => target.switchPower(value.flag(name)),
  hit: ({ drive }, value, name) => value.flag(name) && drive.hit(),
};

/** Answers "hubs", "hubs/<serial>" and "hubs/<serial>/targets/<address>"; undefined for every other name. */
export function controlHubs(hubs: readonly VirtualHub[], method: string, path: string, body: Json): object | undefined {
  if (path === 'hubs' && method === 'GET') return { hubs: hubs.map(hubState) };
  // "hubs/KTH-0001/targets/2" gives the serial and "2"; without the target part the address is
  // undefined. A path that does not match falls back to the empty array, which leaves both
  // undefined.
  const [, serial, address] = path.match(/^hubs\/([^/]+)(?:\/targets\/(\d{1,3}))?$/) ?? [];
  if (serial === undefined) return undefined;
  // The serial is taken from a URL, so escaped characters have to be decoded before the
  // comparison.
  const hub = hubs.find((each) => each.serial === decodeURIComponent(serial));
  if (!hub) return refuse(404, 'not_found', `The range has no hub "${serial}".`);
  if (method === 'POST' && address === undefined) carryOut(hubControls, hub, body);
  // `targetAt` runs for POST only, so reading a target's path connects no new target. A GET skips
  // both lines and just returns the state.
  if (method === 'POST' && address !== undefined) carryOut(targetControls, targetAt(hub, Number(address)), body);
  return hubState(hub);
}

/** Whoever asks for address 0 gets a board fresh from the factory, unless one is there already. */
function targetAt({ bus }: VirtualHub, address: number): VirtualTarget {
  const known = bus.targets.find((target) => target.address === address);
  if (known) return known;
  if (address !== 0) return refuse(404, 'not_found', `The hub has no target ${address}.`);
  // With five targets on the bus the fresh one is made with number 6. Once connected it is found
  // by the lookup above, so a second request for address 0 gets the same target while it keeps
  // that address.
  const fresh = newTarget(bus.targets.length + 1);
  bus.connect(fresh);
  return fresh;
}

/**
 * Makes the radio remember an incomplete list of services. "noFastFirmware" drops the one
 * characteristic with that uuid, while "noHubService" drops every characteristic that belongs to
 * the hub's service.
 */
function rememberWrongly({ radio }: VirtualHub, how: (typeof staleServices)[number]): void {
  // Clears the former memory first; for "none" that is the whole job, so no earlier wrong list
  // stays behind.
  radio.forgetServices();
  if (how === 'none') return;
  const missing = how === 'noFastFirmware' ? 'uuid' : 'service';
  const gone: string = how === 'noFastFirmware' ? hubGatt.fastFirmware : hubGatt.service;
  radio.remembered = radio.services.filter((characteristic) => characteristic[missing] !== gone);
}

/**
 * Derived from what `hubState` returns, so a field added there reaches the page's types without a
 * second declaration.
 */
export type HubState = ReturnType<typeof hubState>;
export type TargetState = HubState['targets'][number];

/**
 * The radio's faults are spread into the top level, so a field such as `answerDelayMs` has the
 * same name in the state as in a posted change, and the page uses one name for both. Sorting works
 * on the array that `map` has just made, so the order on the bus stays as it is.
 */
function hubState({ serial, radio, power, variant, flash, channel, bus }: VirtualHub) {
  return {
    serial,
    name: radio.make.name(),
    firmwareVersion: flash.version,
    power,
    inRange: radio.inRange,
    connected: radio.connected,
    variant,
    phoneBond: radio.bonds.phone,
    hubBond: radio.bonds.device,
    loseResults: channel.loseResults,
    spoilResults: channel.spoilResults,
    rollsBack: flash.rollsBack,
    ...radio.faults,
    targets: bus.targets.map(targetState).sort((a, b) => a.address - b.address),
  };
}

function targetState(target: VirtualTarget) {
  const { address, uid, power, online, drive, location, flash, lighting } = target;
  const { major, minor, patch } = flash.version;
  // A busy drive counts as moving only while it has an operation; otherwise the position follows
  // `raised`.
  const isMoving = drive.busy && drive.operation !== 'none';
  // A target without a location passes that missing value on as its `place`. With cabinet 1, shelf
  // 2 and position 3 the place reads "1-2-3". `lit` looks at the front light alone, so the
  // background colour is reported even when the target is unlit.
  return {
    address,
    uid: hexUpper(uid),
    position: isMoving ? 'moving' : drive.raised ? 'raised' : 'lowered',
    online,
    power,
    jam: drive.jammed,
    fault: drive.fault,
    place: location && `${location.cabinet}-${location.shelf}-${location.position}`,
    firmwareVersion: `${major}.${minor}.${patch}`,
    loseReplies: target.loseReplies,
    lit: lighting.front > 0,
    background: `rgb(${lighting.red} ${lighting.green} ${lighting.blue})`,
  };
}
