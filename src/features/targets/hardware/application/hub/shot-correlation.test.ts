/*
 * Feeds thousands of numbered shots, one by one, into a fresh correlation and checks how many stay
 * held, whether the capacity error is raised, and that the newest shot survives. Shots that cannot
 * belong to a hit shrink to 4096 without an error; possible hits may pile up to 8192, with one.
 */
import { expect, it } from 'vitest';
import { sourceShot } from '@/features/range/testing/shot-bench';
import { HubNews } from './hub-news';
import { ShotCorrelation } from './shot-correlation';

const full = expect.objectContaining({ message: expect.stringContaining('capacity is exhausted') });

it.each([
  ['5000 shots where no hub feels hits', { mayHaveHub: false, serverClockAnchored: true }, [4096, undefined]],
  ['5000 shots whose time nobody knows', { mayHaveHub: true, serverClockAnchored: false }, [4096, undefined]],
  ['5000 shots that may have hit', { mayHaveHub: true, serverClockAnchored: true }, [5000, full]],
  ['9000 shots of which no hub tells', { mayHaveHub: true, serverClockAnchored: true }, [8192, full]],
])('over the weeks, %s', (name, { mayHaveHub, serverClockAnchored }, held) => {
  const news = new HubNews(() => {});
  const correlation = new ShotCorrelation(news, () => mayHaveHub);
  // The count is read from the front of the case's title, so a title must begin with its number.
  const last = Number.parseInt(name, 10);
  for (let sequence = 1; sequence <= last; sequence += 1) {
    correlation.addShot(sourceShot(sequence, { serverClockAnchored }));
  }
  expect([correlation.sourceShotEvents.size, news.lastError]).toEqual(held);
  // The oldest leave first: of 9000 shots, 809 to 9000 remain.
  const { unmatchedShots } = correlation.shotCorrelation;
  expect([unmatchedShots.length, unmatchedShots.at(-1)?.sequence]).toEqual([held[0], last]);
});
