import { type Lifetime, sleep, withTimeout } from '@/core/async';
import { isTargetHub, isTargetHubName } from '@/core/bluetooth/target-hub-name';
import { StateError, TimeoutError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { hubGatt } from '@/platform/hub-wire';
import type { BleAdvertisement, BleCentral, BleDevice } from '@/platform/ports';
import { TargetHubChoiceException } from '../../domain';
import { allRejected, type CandidateMemory, type HubCandidate, notChosen, unnamedHub } from './candidates';

const scanMs = 30_000;
/** A machine that does not search tells at once of the devices that were chosen for it. */
const recallMs = 3000;
/** After the first hub others get this long to be heard, too. */
const gatherMs = 800;

export interface HubSearch {
  readonly ble: BleCentral;
  readonly memory: CandidateMemory;
  /** The fleet's scan hears hubs, too. Returns once it runs. */
  readonly resumeBoardFleet: () => Promise<void>;
}

export interface FoundHub extends HubCandidate {
  /** Known from before and not looked for: it may be absent. */
  readonly direct: boolean;
}

/** What is connected comes first, then the hub of the last time, and the scan only last. */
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

async function scanForHub(search: HubSearch, attempt: Lifetime): Promise<HubCandidate> {
  const { ble, memory, resumeBoardFleet } = search;
  const heard = new Map<string, HubCandidate>();
  let firstAtMs = 0;
  let stop = () => {};
  const first = new Promise<void>((resolve) => {
    stop = ble.onAdvertisement((advertisement) => {
      if (!advertisement.connectable || !isTargetHub(advertisement)) return;
      if (heard.size === 0) firstAtMs = performance.now();
      heard.set(advertisement.id, heardHub(advertisement));
      resolve();
    });
  });
  try {
    await attempt.run(resumeBoardFleet);
    await attempt.run(() => withTimeout(first, ble.searches ? scanMs : recallMs, 'Target Hub не найден'));
    await attempt.run(() => sleep(firstAtMs + gatherMs - performance.now()));
    const chosen = memory.select([...heard.values()]);
    if (!chosen) throw nobodyFor(search);
    return chosen;
  } catch (error) {
    throw error instanceof TimeoutError ? nobodyFor(search, error) : error;
  } finally {
    stop();
  }
}

function nobodyFor({ ble, memory }: HubSearch, silence?: TimeoutError): Error {
  if (!ble.searches) return new TargetHubChoiceException(memory.anyRejected ? allRejected : notChosen);
  return silence && !memory.anyRejected ? silence : new StateError(allRejected);
}

function heardHub({ id, names, rssi }: BleAdvertisement): HubCandidate {
  return { remoteId: id, name: names.find((name) => name.trim() !== '') ?? unnamedHub, rssi };
}

function isHub({ services, name }: BleDevice): boolean {
  return services ? services.includes(hubGatt.service) : isTargetHubName(name);
}

function candidateOf({ id, name }: BleDevice): HubCandidate {
  return { remoteId: id, name };
}
