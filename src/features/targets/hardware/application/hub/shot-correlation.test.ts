import { expect, it } from 'vitest';
import { sourceShot } from '@/features/range/testing/shot-bench';
import { HubNews } from './hub-news';
import { ShotCorrelation } from './shot-correlation';

it.each([
  ['where no hub feels hits', { mayHaveHub: false, serverClockAnchored: true }, [4096, undefined]],
  ['whose time nobody knows', { mayHaveHub: true, serverClockAnchored: false }, [4096, undefined]],
  [
    'that may have hit',
    { mayHaveHub: true, serverClockAnchored: true },
    [5000, expect.objectContaining({ message: expect.stringContaining('capacity is exhausted') })],
  ],
])('over the weeks, shots %s', (_, { mayHaveHub, serverClockAnchored }, held) => {
  const news = new HubNews(() => {});
  const correlation = new ShotCorrelation(news, () => mayHaveHub);
  for (let sequence = 1; sequence <= 5000; sequence += 1) {
    correlation.addShot(sourceShot(sequence, { serverClockAnchored }));
  }
  expect([correlation.sourceShotEvents.size, news.lastError]).toEqual(held);
  const { unmatchedShots } = correlation.shotCorrelation;
  expect([unmatchedShots.length, unmatchedShots.at(-1)?.sequence]).toEqual([held[0], 5000]);
});
