/*
 * Checks the order, the stored form and the limits of a target's place, and how a UID entered by
 * hand is normalised for binding and for lookup.
 */
import { describe, expect, it } from 'vitest';
import { TargetPlacement, uidForBind, uidForIndex } from '.';

const place = (cabinet: number, shelf: number, position: number) => new TargetPlacement({ cabinet, shelf, position });

describe('a place', () => {
  it('orders by its numbers and survives being stored', () => {
    const places = [place(1, 3, 1), place(1, 2, 10), place(1, 2, 9)];
    // The numbers are compared as numbers; as text, 1:2:10 would come before 1:2:9.
    expect(places.toSorted((a, b) => a.compareTo(b)).map(({ key }) => key)).toEqual(['1:2:9', '1:2:10', '1:3:1']);
    // Passes through real JSON text, so toJson is used for writing and fromJson gets a plain
    // object.
    expect(TargetPlacement.fromJson(JSON.parse(JSON.stringify(place(200, 1, 255))))).toEqual(place(200, 1, 255));
  });

  it('is refused outside of what a target can hold', () => {
    expect(() => place(0, 1, 1)).toThrow(expect.objectContaining({ argument: 'cabinet' }));
    expect(() => place(1, 1, 256)).toThrow(expect.objectContaining({ argument: 'position' }));
    // The cabinet is read first and is valid, so the error names the shelf: digits in a string are
    // no integer.
    expect(() => TargetPlacement.fromJson({ cabinet: 1, shelf: '2', position: 3 })).toThrow(
      'shelf must be an integer.',
    );
  });
});

describe('a UID typed or scanned by a person', () => {
  const uid = '000AFF0102030405060708FE';

  it('is bound without what stands between its digits, and compared only when it can be one', () => {
    expect(uidForBind('00:0a:ff:01 02-03/04050607 08fe')).toBe(uid);
    expect(() => uidForBind('000AFF')).toThrow(expect.objectContaining({ argument: 'hardwareUid' }));
    expect(uidForIndex('00:0a:ff:01 02-0304050607 08fe')).toBe(uid);
    // Where uidForBind throws, uidForIndex gives null, and a slash, which binding ignores, is
    // enough for that.
    expect(uidForIndex(`${uid}/`)).toBeNull();
  });
});
