/*
 * Simulates a radio with even ticks and checks that `QuestionPace` learns from the answer times to
 * ask shortly before one: within 12 ms among the first six questions, within 6 ms among all
 * twelve.
 */
import { expect, it } from 'vitest';
import { QuestionPace } from './question-pace';

it.each([
  [8, 0],
  [15, 0],
  [30, 500],
  [37, 500],
  [47, 500],
  [50, 0],
  [50, 500],
])('soon a question leaves shortly before a tick of a radio that has one each %i ms', (tickMs, leastMs) => {
  const pace = new QuestionPace();
  const waits: number[] = [];
  for (let question = 0; question < 12; question += 1) {
    const pauseMs = question === 0 ? 0 : pace.pauseMs(leastMs);
    // Pauses count from an answer, which came with a tick. With ticks of 30 ms a pause of 500
    // leaves 10 to wait; a question right on a tick waits a whole one.
    const waitMs = (tickMs - (pauseMs % tickMs)) % tickMs || tickMs;
    waits.push(waitMs);
    pace.answered(waitMs + tickMs);
  }
  expect(Math.min(...waits.slice(0, 6))).toBeLessThanOrEqual(12);
  expect(Math.min(...waits)).toBeLessThanOrEqual(6);
});

it('a device that answers at once is asked as soon as somebody wants to', () => {
  const pace = new QuestionPace();
  for (let question = 0; question < 12; question += 1) pace.answered(2);
  expect(pace.pauseMs(500)).toBe(500);
});
