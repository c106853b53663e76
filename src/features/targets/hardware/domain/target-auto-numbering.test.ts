/*
 * Checks that positions follow the time of capture and then the capture order, that a repeated
 * address or UID is refused, and that a shelf takes no more than 255 targets.
 */
import { expect, it } from 'vitest';
import { instantFromMs } from '@/core/time/instant';
import { TargetAutoNumberingPlan, targetAutoNumberingPlacements } from './target-auto-numbering';

const plan = new TargetAutoNumberingPlan({ cabinet: 2, shelf: 3 });
const capture = (address: number, ms: number, order: number, uid = `U${address}`) => ({
  address,
  uid,
  capturedAt: instantFromMs(ms),
  order,
});

it('numbers targets as they were lowered, and none twice', () => {
  // Addresses 5 and 9 share the time 20, so the order decides between them; 7 comes first by its
  // time although its order is the highest.
  const placements = targetAutoNumberingPlacements(plan, [capture(9, 20, 1), capture(5, 20, 0), capture(7, 10, 2)]);
  expect([...placements].map(([address, { key }]) => `${address} ${key}`)).toEqual(['7 2:3:1', '5 2:3:2', '9 2:3:3']);
  for (const again of [capture(5, 30, 1, 'other'), capture(6, 30, 1, 'U5')]) {
    expect(() => targetAutoNumberingPlacements(plan, [capture(5, 20, 0), again])).toThrow('more than once');
  }
  // The 256th target would get position 256, which TargetPlacement refuses. All addresses and UIDs
  // differ, so the check for repeats cannot throw first.
  const crowd = Array.from({ length: 256 }, (_, index) => capture(index, index, index));
  expect(() => targetAutoNumberingPlacements(plan, crowd)).toThrow(expect.objectContaining({ argument: 'position' }));
});
