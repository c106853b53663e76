import type { NetworkMonitor, Unsubscribe } from '@/platform/ports';

/** Whether the device has any network interface up; says nothing about the server. */
export interface NetworkAvailability {
  /** Each listener has a subscription of its own. After `failed` nothing more comes. */
  listen(next: (available: boolean) => void, failed?: (error: unknown) => void): Unsubscribe;
}

export function rangeHasNetworkInterface(interfaces: readonly string[]): boolean {
  return interfaces.some((name) => name !== 'none');
}

/** Tells of every change of the set of interfaces, also when the answer stays the same. */
export function platformRangeNetworkAvailabilityChanges(network: NetworkMonitor): NetworkAvailability {
  return {
    listen(next, failed) {
      let known: ReadonlySet<string> | undefined;
      let ended = false;
      const unsubscribe = network.onChange(
        (interfaces) => {
          const present = new Set(interfaces);
          if (ended || (known && sameSet(known, present))) return;
          known = present;
          next(rangeHasNetworkInterface(interfaces));
        },
        (error) => {
          if (ended) return;
          ended = true;
          unsubscribe();
          failed?.(error);
        },
      );
      return unsubscribe;
    },
  };
}

function sameSet(one: ReadonlySet<string>, other: ReadonlySet<string>): boolean {
  return one.size === other.size && [...one].every((member) => other.has(member));
}
