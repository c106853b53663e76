/*
 * Measures in a real browser, with Web Audio as the output, how long a shot event takes to start a
 * sound. Events for eight lanes go in through a broadcast, a spy on the audio source node notes
 * when each sound starts, and the two lists of times are then compared.
 */
import { expect, it, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { Broadcast } from '@/core/state';
import type { KeloShotLimitDecreaseEvent } from '@/features/devices/domain';
import { bleId } from '@/platform/ports';
import { createMemoryPlatform } from '@/platform/sim/memory';
import { WebAudioOutput } from '@/platform/web/media/audio';
import { RangeShotSoundController } from './shot-sound-controller';

it('eight lanes that fire as fast as they can are heard within 50 ms', async () => {
  const sound = new RangeShotSoundController(createMemoryPlatform({ audio: new WebAudioOutput() }));
  const shotLimitDecreaseEvents = new Broadcast<KeloShotLimitDecreaseEvent>();
  const games = { acceptsLiveAcousticInput: () => false, isActivelyRunningGameDevice: () => true };
  sound.attachFleet({ shotLimitDecreaseEvents }, games);
  await sound.setEnabled(true);
  // Before the first tap a browser lets no page sound.
  await userEvent.click(document.body);

  const begun: number[] = [];
  // Kept before the spy takes its place; read later, it would be the mock, which would then call
  // itself without end.
  const start = AudioBufferSourceNode.prototype.start;
  vi.spyOn(AudioBufferSourceNode.prototype, 'start').mockImplementation(function (this: AudioBufferSourceNode) {
    begun.push(performance.now());
    start.call(this);
  });
  const due: number[] = [];
  for (let left = 10; left > 0; left--) {
    for (let lane = 1; lane <= 8; lane++) {
      due.push(performance.now());
      shotLimitDecreaseEvents.emit({ deviceId: bleId(`lane-${lane}`), previousShots: left, shots: left - 1 });
    }
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  // Pairs start and event by position, so sounds must start in the order of their events. Ten
  // rounds of eight lanes give 80.
  const late = begun.map((at, index) => at - (due[index] as number));
  expect(late).toHaveLength(80);
  expect(Math.max(...late)).toBeLessThan(50);
  sound.dispose();
});
