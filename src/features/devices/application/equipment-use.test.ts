/*
 * Leads one `EquipmentUse` through looking, a screen that is off and a game, on a fake clock. The
 * steps form one sequence, each starting from the uses and the time the earlier ones left.
 */
import { expect, it, vi } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { MemoryLifecycle } from '@/platform/sim/memory/application';
import { EquipmentUse } from './equipment-use';

withFakeTime();

it('belongs to who looks at "Управление" or plays, and for a while after', () => {
  const lifecycle = new MemoryLifecycle();
  const use = new EquipmentUse(lifecycle);
  const told: boolean[] = [];
  use.listen(() => told.push(use.isWanted));
  const after = (seconds: number) => {
    vi.advanceTimersByTime(seconds * 1000);
    return use.isWanted;
  };
  expect(after(60)).toBe(false);
  use.set('look', true);
  expect(after(600)).toBe(true);
  use.set('look', false);
  // 15 seconds are within the 20 it lingers, and looking again cancels the end, so `told` gets no
  // entry for this gap.
  expect(after(15)).toBe(true);
  use.set('look', true);
  lifecycle.resumed = false;
  // `look` is still set, but the screen is off: wanted at 15 seconds, no longer at 30.
  expect([after(15), after(15)]).toEqual([true, false]);
  use.set('play', true);
  expect(after(600)).toBe(true);
  use.set('play', false);
  expect([after(15), after(15)]).toEqual([true, false]);
  expect(told).toEqual([true, false, true, false]);
});
