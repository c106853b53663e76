/*
 * Pins down the form of the random ids, the exact output of the stable ones and the limits of a
 * valid text. Random bytes are passed in where a fixed result is needed.
 */
import { describe, expect, it } from 'vitest';
import { ClientIdGenerator } from './client-ids';

describe('client ids', () => {
  it('are random version 4 ids behind their prefix', () => {
    // With all bits set, the forced version and variant bits show: byte 6 goes from ff to 4f and
    // byte 8 from ff to bf.
    const ids = new ClientIdGenerator((count) => new Uint8Array(count).fill(0xff));
    expect(ids.nextRequestId()).toBe('req_ffffffff-ffff-4fff-bfff-ffffffffffff');
    expect(new ClientIdGenerator().nextEventId()).toMatch(/^evt_[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-/);
  });

  it('are the same for the same namespace and parts, on every device', () => {
    const expected = 'req_19f2dfe91a8cebbdf7f32a3f6b668c7fd03943ba';
    expect(ClientIdGenerator.stableRequestId('abc', ['x', 1])).toBe(expected);
    expect(ClientIdGenerator.stableRequestId(' abc ', ['x', 1])).toBe(expected);
    // Cutting off 'req_' leaves the digest, which differs for an event because the prefix is
    // hashed too.
    expect(ClientIdGenerator.stableEventId('abc', ['x', 1])).not.toContain(expected.slice(4));
  });

  it.each([
    ['namespace', () => ClientIdGenerator.stableRequestId(' ', ['x'])],
    ['parts', () => ClientIdGenerator.stableRequestId('abc', [])],
    ['parts', () => ClientIdGenerator.stableRequestId('abc', [Number.NaN])],
  ])('refuse an unusable %s', (argument, make) => {
    expect(make).toThrow(expect.objectContaining({ argument }));
  });

  it.each([
    ['~'.repeat(80), true],
    ['~'.repeat(81), false],
    ['', false],
    ['a b', false],
    ['a\n', false],
    ['ж', false],
  ])('%j is valid: %s', (text, valid) => {
    expect(ClientIdGenerator.isValid(text)).toBe(valid);
  });
});
