import { type WeatherName, weathers } from '@/platform/sim/weather';
import { Fields } from './fields';
import { raisePresetVersions } from './games/presets';
import { refuseField } from './server-error';
import type { ReleaseGroup } from './updates/update-server';
import type { ServerWorld } from './world';

/** Faults and changes that a test or a person on the range floor plays on the server. */
export interface Switches {
  /** Of the whole range: its server, its radio and the storage of its tablets. */
  weather?: WeatherName;
  /** The connection drops without an answer. */
  outage?: boolean;
  /** Milliseconds by which an answer comes late, per action or "*". */
  delay?: Readonly<Record<string, number>>;
  /** How many more times an action is carried out and its answer lost. */
  lose?: Record<string, number>;
  /** Refusals before any effect, per action or "*". */
  fail?: Record<string, PlayedFailure>;
  /** Devices that look busy though they are free. */
  busy?: readonly string[];
  /** Shots above the effective limit are refused. */
  strictShots?: boolean;
  /** Every shot hits a target, as if another console had reported it. */
  hits?: boolean;
  /** Milliseconds by which the server's clock is ahead. */
  clock?: number;
  /** What the update server has a newer release of. */
  releases?: readonly ReleaseGroup[];
}

const RELEASES: readonly ReleaseGroup[] = ['app', 'boards', 'hub', 'targets'];

export interface PlayedFailure {
  readonly status: number;
  /** Absent: a page of HTML in place of the protocol's answer. */
  readonly code?: string;
  readonly message?: string;
  readonly details?: object;
  /** Absent: until cleared. */
  times?: number;
}

type SwitchSetter = (world: ServerWorld, value: Fields, name: string) => void;

const SETTERS: Readonly<Record<string, SwitchSetter>> = {
  weather: (world, value, name) =>
    set(world, { weather: value.optionalOneOf(name, Object.keys(weathers) as WeatherName[]) }),
  outage: (world, value, name) => set(world, { outage: value.optionalFlag(name) }),
  delay: (world, value, name) => set(world, { delay: numbers(value.optionalObject(name)) }),
  lose: (world, value, name) => set(world, { lose: numbers(value.optionalObject(name)) }),
  fail: (world, value, name) => set(world, { fail: failures(value.optionalObject(name)) }),
  busy: (world, value, name) => set(world, { busy: value.raw[name] === null ? undefined : value.texts(name) }),
  strictShots: (world, value, name) => set(world, { strictShots: value.optionalFlag(name) }),
  hits: (world, value, name) => set(world, { hits: value.optionalFlag(name) }),
  clock: (world, value, name) => set(world, { clock: value.optionalInt(name) }),
  releases: (world, value, name) => set(world, { releases: releases(value, name) }),
  session: endSessions,
  conflict: changeMeanwhile,
};

/** Sets the named switches and leaves the others; null clears one. */
export function setSwitches(world: ServerWorld, values: Readonly<Record<string, unknown>>): void {
  for (const name of Object.keys(values)) if (!Object.hasOwn(SETTERS, name)) refuseField(name, 'unknown switch');
  for (const name of Object.keys(values)) SETTERS[name]?.(world, new Fields(values), name);
}

function set(world: ServerWorld, change: Switches): void {
  world.switches = { ...world.switches, ...change };
}

function numbers(value: Fields | undefined): Record<string, number> | undefined {
  return value && Object.fromEntries(Object.keys(value.raw).map((action) => [action, value.int(action, { min: 0 })]));
}

function failures(value: Fields | undefined): Record<string, PlayedFailure> | undefined {
  return value && Object.fromEntries(Object.keys(value.raw).map((action) => [action, failure(value.object(action))]));
}

function failure(value: Fields): PlayedFailure {
  return {
    status: value.int('status', { min: 200, max: 599 }),
    code: value.optionalText('code'),
    message: value.optionalText('message'),
    details: value.optionalObject('details')?.raw,
    times: value.optionalInt('times', { min: 1 }),
  };
}

function releases(value: Fields, name: string): readonly ReleaseGroup[] | undefined {
  const given = value.raw[name];
  if (given === null) return undefined;
  const names = Array.isArray(given) ? given : [given];
  return names.map((entry) => RELEASES.find((known) => known === entry) ?? refuseField(name));
}

/** "expire": access tokens so far end, the client renews once. "revoke": refresh tokens too, it must sign in. */
function endSessions(world: ServerWorld, value: Fields, name: string): void {
  const kind = value.optionalOneOf(name, ['expire', 'revoke']);
  if (!kind) return;
  // Also what was issued in this very millisecond.
  const from = Math.max(world.now(), world.accessTokensFrom) + 1;
  world.accessTokensFrom = from;
  if (kind === 'revoke') world.refreshTokensFrom = from;
}

/** Somebody else changes things once, so that the versions which the console knows are old. */
function changeMeanwhile(world: ServerWorld, value: Fields, name: string): void {
  const what = value.optionalOneOf(name, ['presets', 'binding', 'staff']);
  if (what === 'presets') raisePresetVersions(world);
  if (what === 'binding') for (const device of world.devices.values()) device.bindingVersion += 1;
  if (what === 'staff') for (const row of [...world.members.values(), ...world.invitations.values()]) row.version += 1;
}
