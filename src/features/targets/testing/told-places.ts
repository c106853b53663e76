/*
 * Builds a started `UntoldPlaces` for tests, on in-memory preferences and a minimal structure
 * object whose server side is one `bind` function. Passing the same preferences to two calls lets
 * a test look at what the first one stored.
 */
import { ChangeNotifier } from '@/core/state';
import { MemoryPreferences } from '@/platform/sim/memory';
import type { BoardPlace } from '../application/target-management-controller';
import { UntoldPlaces } from '../application/untold-places';
import { UntoldPlaceStore } from '../data/untold-place-store';
import type { PlacedBoard, TargetNode } from '../hardware/domain';

type Hub = ConstructorParameters<typeof UntoldPlaces>[0]['hub'];

/** Where the targets of a hub hang, for a server that answers as `bind` does. */
export async function placesOf(
  hub: Hub,
  bind: (place: BoardPlace) => Promise<void>,
  preferences = new MemoryPreferences(),
): Promise<UntoldPlaces> {
  // Asks place by place and collects each rejection under its hardware uid, so one failure does
  // not stop the rest. If the first of two places is rejected, both were asked and the map has one
  // entry.
  const bindHardware = async (places: readonly BoardPlace[]) => {
    const failures = new Map<string, unknown>();
    for (const place of places) await bind(place).catch((error) => failures.set(place.hardwareUid, error));
    return failures;
  };
  const store = new UntoldPlaceStore(preferences.open, { organization_id: 'org', location_id: 'loc' });
  // `Object.assign` writes into the notifier itself, so the object that holds these properties is
  // also the one that can be listened to.
  const structure = Object.assign(new ChangeNotifier(), { bindHardware, layout: undefined, canConfigure: true });
  const places = new UntoldPlaces({ hub, structure: Object.assign(structure, { state: 'idle' as const }), store });
  await places.start();
  return places;
}

export function placedBoard({ identity, placement }: TargetNode): PlacedBoard {
  return { uid: identity.uidHex, address: identity.address, placement };
}
