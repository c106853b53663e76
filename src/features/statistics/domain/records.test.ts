/*
 * Pins how readSummary and readShot treat loosely typed answers: numbers sent as text, blanks,
 * unreadable values and missing fields. The helpers wrap plain objects in Fields, and both readers
 * then apply their own families, whose messages the refusals expect.
 */
import { expect, it } from 'vitest';
import { Fields } from '@/core/json';
import { readShot } from './shot';
import { readSummary, statisticsFamily } from './summary';

/**
 * Both bounds must be readable, or readSummary throws before it reaches any figure.
 */
const period = { from: '2025-03-04T21:00:00.000Z', to: '2025-03-05T21:00:00.000Z' };
const fields = (json: object) => new Fields(json, statisticsFamily, 'data');
const currency = (row: object) =>
  readSummary(fields({ period, summary: {}, finance: { currencies: [row] } })).finance[0];

// The text '12' counts, but 12.5 is not a whole number and becomes 0. Currencies that are not an
// array give an empty list.
it('counts nothing twice and nothing that it cannot read', () => {
  const summary = { games: '12', shots: 12.5, hits: 3, accuracy_percent: ' 25.5 ', score: 'many' };
  const read = readSummary(fields({ period, summary, finance: { currencies: {} } }));
  expect(read).toMatchObject({ games: 12, shots: 0, hits: 3, accuracyPercent: 25.5, score: 0, finance: [] });
});

// A revenue that is present wins even when it is 0 or unreadable; null counts as absent, so the
// billed amount steps in.
it.each([
  [
    { currency: ' rub ', games: '3', billed_amount_minor: 150_000 },
    { currency: 'RUB', games: 3, revenueAmountMinor: 150_000 },
  ],
  [{ currency: 'RUB', revenue_amount_minor: 0, billed_amount_minor: 500 }, { revenueAmountMinor: 0 }],
  [{ currency: 'RUB', revenue_amount_minor: 'much', billed_amount_minor: 500 }, { revenueAmountMinor: 0 }],
  [{ currency: 'RUB', revenue_amount_minor: null, billed_amount_minor: 500 }, { revenueAmountMinor: 500 }],
])('reads the revenue of %j', (row, expected) => {
  expect(currency(row)).toMatchObject(expected);
});

it.each([
  [{ period }, 'Statistics summary is incomplete.'],
  [{ period: { from: period.from }, summary: {} }, 'Statistics period is incomplete.'],
  [{ period, summary: {}, finance: { currencies: [7] } }, 'Finance currency is invalid.'],
  [{ period, summary: {}, finance: { currencies: [{}] } }, 'String field is required.'],
])('refuses the summary %j', (data, message) => {
  expect(() => readSummary(fields(data))).toThrow(message);
});

const shot = {
  ...{ id: 7, client_event_id: 'event-7', shot_index: '3', shot_at: '2025-03-05T10:00:00Z', game_id: 'gam_1' },
  ...{ game_lane_id: 'lan_1', device_id: 'dev_1', serial_number: 'PLX-0001' },
};

// Only the listed spellings of a hit are known, so 'TRUE' stays undefined rather than false.
it.each([
  [{ hit: 'TRUE' }, { hit: undefined, shotIndex: 3 }],
  [
    { hit: '1', score: 'none' },
    { hit: true, score: undefined },
  ],
  [
    { hit: 0, target_id: ' ' },
    { hit: false, targetId: undefined },
  ],
])('reads a shot with %j', (more, expected) => {
  expect(readShot(fields({ ...shot, ...more }))).toMatchObject(expected);
});

// The first case has two faults: shot_at is read before serial_number, so its message is the one
// thrown.
it.each([
  [{ shot_at: 'yesterday', serial_number: ' ' }, 'shot_at is required.'],
  [{ serial_number: ' ' }, 'String field is required.'],
])('refuses a shot with %j', (more, message) => {
  expect(() => readShot(fields({ ...shot, ...more }))).toThrow(message);
});
