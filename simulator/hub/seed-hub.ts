import { bleId } from '@/platform/ports';
import { publishedVersions } from '../server/updates/update-server';
import { FallTime } from './target/fall-time';
import { VirtualTarget } from './target/virtual-target';
import { VirtualHub } from './virtual-hub';

const [major = 0, minor = 0, patch = 0] = publishedVersions.targets.installed.split('.').map(Number);
const version = { major, minor, patch };

/** The places of the five targets in the range's first cabinet: shelf and position. */
const places = [
  [1, 1],
  [1, 2],
  [1, 3],
  [2, 1],
  [2, 2],
] as const;

/**
 * The hub that the seed of the range server knows, with the same serial number, targets and places. `random`: draws how
 * each target falls; without it they all fall alike.
 */
export function seedHub(random?: { next(): number }): VirtualHub {
  const targets = places.map(
    ([shelf, position], index) =>
      new VirtualTarget({
        uid: uidOf(index + 1),
        address: index + 1,
        serial: `KTT-000${index + 1}`,
        location: { cabinet: 1, shelf, position },
        version,
        raised: true,
        lifetimeCycles: 1200 + 37 * index,
        fallTime: random && FallTime.drawn(random),
      }),
  );
  for (const target of targets) target.switchPower(true);
  const hub = new VirtualHub(
    {
      serial: 'KTH-0001',
      name: 'Kelo Target KTH-0001',
      radioId: bleId('C4:5B:BE:00:10:01'),
      version: publishedVersions.hub.installed,
    },
    targets,
  );
  hub.switchPower(true);
  return hub;
}

/** A board as it comes from the factory: without an address, a place and a serial number. */
export function newTarget(number: number): VirtualTarget {
  return new VirtualTarget({ uid: uidOf(number), address: 0, serial: '', version, raised: false, lifetimeCycles: 0 });
}

function uidOf(number: number): string {
  return `4B454C4F${number.toString(16).toUpperCase().padStart(16, '0')}`;
}
