/*
 * Drives the listener through a simulated network and compares the whole list of what it heard, so
 * a surplus call fails as surely as a missing one.
 */
import { expect, it } from 'vitest';
import { MemoryNetwork } from '@/platform/sim/memory/application';
import { platformRangeNetworkAvailabilityChanges } from './availability';

// Sets are compared, not answers: a new order is silent, an added interface repeats true, and
// "none" followed by an empty list tells false twice.
it.each([
  [['wifi'], ['wifi'], [true]],
  [['wifi'], ['wifi', 'mobile'], [true, true]],
  [['wifi', 'mobile'], ['mobile', 'wifi'], [true]],
  [['wifi'], ['none'], [true, false]],
  [['none'], [], [false, false]],
])('hears %j, then %j and tells %j', (first, second, told) => {
  const network = new MemoryNetwork();
  const heard: boolean[] = [];
  platformRangeNetworkAvailabilityChanges(network).listen((available) => heard.push(available));
  network.change(...first);
  network.change(...second);
  expect(heard).toEqual(told);
});

it('ends with the first failure of the platform', () => {
  const network = new MemoryNetwork();
  const heard: unknown[] = [];
  platformRangeNetworkAvailabilityChanges(network).listen(
    (available) => heard.push(available),
    (error) => heard.push(error),
  );
  network.change('wifi');
  network.fail('broken');
  // Neither this failure nor the change after it may be heard.
  network.fail('again');
  network.change('none');
  expect(heard).toEqual([true, 'broken']);
});
