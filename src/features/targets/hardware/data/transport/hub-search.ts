import { type Lifetime, pollUntil } from '@/core/async';
import { isTargetHub, isTargetHubName } from '@/core/bluetooth/target-hub-name';
import { StateError, TimeoutError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { hubGatt } from '@/platform/hub-wire';
import type { BleAdvertisement, BleCentral, BleDevice } from '@/platform/ports';
import { TargetHubChoiceException, TargetHubException } from '../../domain';
import { allRejected, type CandidateMemory, type HubCandidate, SeveralHubsError, unnamedHub } from './candidates';

const scanMs = 30_000;
/** A machine that does not search tells at once of the devices that were chosen for it. */
const recallMs = 3000;
/** After the first hub others get this long to be heard, too. */
const gatherMs = 800;
/** So long another console may take to notice that it has lost the hub, and to have it back. */
const hesitationMs = 6000;
const silentAfterMs = 2000;
const lookEveryMs = 50;

/** Where the machine does not search by itself, the operator chooses. */
const choices = {
  none: 'Нажмите «Повторить» и выберите Target Hub',
  several: 'Рядом несколько Target Hub. Нажмите «Повторить» и выберите Target Hub этой точки.',
  foreign: 'Рядом Target Hub другой точки. Нажмите «Повторить» и выберите Target Hub этой точки.',
};

export interface HubSearch {
  readonly ble: BleCentral;
  readonly memory: CandidateMemory;
  /** The fleet's scan hears hubs, too. Returns once it runs. */
  readonly resumeBoardFleet: () => Promise<void>;
  /** Somebody here plays, or wants to stop a target. Whoever only looks leaves a hub that comes back to them first. */
  readonly isNeeded: () => boolean;
}

export interface FoundHub extends HubCandidate {
  /** Known from before and not looked for: it may be absent. */
  readonly direct: boolean;
}

/** What is connected comes first, then the hub that was there a moment ago, and the scan only last. */
export async function findHub(search: HubSearch, attempt: Lifetime): Promise<FoundHub> {
  const { ble, memory } = search;
  const linked = await attempt.run(() => ble.connected());
  const ours = memory.select(linked.filter(isHub).map(candidateOf));
  if (ours) return { ...ours, direct: false };

  const { direct } = memory;
  if (direct !== undefined)
    return { ...candidateOf(ble.device(direct)), name: ble.device(direct).name || unnamedHub, direct: true };

  const others = memory.select((await linkedByOthers(ble, attempt)).filter(isHub).map(candidateOf));
  return { ...(others ?? (await scanForHub(search, attempt))), direct: false };
}

async function linkedByOthers(ble: BleCentral, attempt: Lifetime): Promise<readonly BleDevice[]> {
  try {
    return await attempt.run(() => ble.connected(hubGatt.service));
  } catch (error) {
    attempt.check();
    logFailure('ask the phone for its connected hubs', error, '[TargetHub] ');
    return [];
  }
}

async function scanForHub(search: HubSearch, attempt: Lifetime): Promise<Omit<FoundHub, 'direct'>> {
  const { ble, resumeBoardFleet } = search;
  const heard = new HeardHubs();
  const stop = ble.onAdvertisement((advertisement) => heard.add(advertisement));
  try {
    await attempt.run(resumeBoardFleet);
    const isKnown = ble.searches || ble.hasChosen('targetHub');
    const look = (withinMs: number) =>
      attempt.run(() => pollUntil(() => chosenOf(heard, search), { everyMs: lookEveryMs, withinMs }));
    return await look(isKnown ? scanMs : recallMs).catch((error) => {
      // It has come back in the last moment, and is still left to others.
      if (error instanceof TimeoutError && heard.present.length > 0) return look(hesitationMs + gatherMs);
      throw error;
    });
  } catch (error) {
    throw error instanceof TimeoutError ? silenceOf(search) : error;
  } finally {
    stop();
  }
}

/** Nothing as long as it is too early to say. Throws when none of those that are there will do. */
function chosenOf(heard: HeardHubs, { ble, memory, isNeeded }: HubSearch): HubCandidate | undefined {
  const { present, sinceMs } = heard;
  const isLate = memory.isLatecomer && !isNeeded() && !present.some(({ isAssumed }) => isAssumed);
  const own = present.find(({ remoteId }) => memory.isAccepted(remoteId));
  const leastMs = Math.max(isLate ? hesitationMs : 0, own ? 0 : gatherMs);
  if (present.length === 0 || performance.now() - sinceMs < leastMs) return undefined;
  try {
    const chosen = memory.select(present);
    if (chosen) return chosen;
  } catch (error) {
    const isForOperator = error instanceof SeveralHubsError && !ble.searches;
    throw isForOperator ? new TargetHubChoiceException(choices.several) : error;
  }
  throw ble.searches ? new StateError(allRejected) : new TargetHubException(choices.foreign);
}

function silenceOf({ ble, memory }: HubSearch): Error {
  if (!ble.searches && !ble.hasChosen('targetHub')) return new TargetHubChoiceException(choices.none);
  return ble.searches && memory.anyRejected ? new StateError(allRejected) : new TimeoutError('Target Hub не найден');
}

/** The hubs that advertise now. */
class HeardHubs {
  private readonly hubs = new Map<string, { readonly hub: HubCandidate; readonly atMs: number }>();
  /** Since when there has always been one. */
  sinceMs = 0;

  add(advertisement: BleAdvertisement): void {
    if (!advertisement.connectable || !isTargetHub(advertisement)) return;
    if (this.present.length === 0) this.sinceMs = performance.now();
    this.hubs.set(advertisement.id, { hub: heardHub(advertisement), atMs: performance.now() });
  }

  get present(): readonly HubCandidate[] {
    const oldestMs = performance.now() - silentAfterMs;
    return [...this.hubs.values()].filter(({ atMs }) => atMs >= oldestMs).map(({ hub }) => hub);
  }
}

function heardHub({ id, names, rssi, isAssumed }: BleAdvertisement): HubCandidate {
  return { remoteId: id, name: names.find((name) => name.trim() !== '') ?? unnamedHub, rssi, isAssumed };
}

function isHub({ services, name }: BleDevice): boolean {
  return services ? services.includes(hubGatt.service) : isTargetHubName(name);
}

function candidateOf({ id, name }: BleDevice): HubCandidate {
  return { remoteId: id, name };
}
