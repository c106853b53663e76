/*
 * Checks how sure the binding of a board to a place is, with a structure of exactly one place:
 * cabinet 1, shelf 2, target 3. Each table row varies what the server has recorded and which
 * boards the hub reports; `resolve` builds both sides and returns the resulting state. The first
 * table starts from a complete record, the second from an empty one.
 */
import { describe, expect, it } from 'vitest';
import { bytesOfHex } from '@/core/bytes';
import { TargetLayout } from '@/features/range/domain';
import { TargetIdentity, type TargetNode, TargetPlacement } from '../hardware/domain';
import { resolveTargetStructureBinding } from './structure-binding';

const uid = '0102030405060708090A0B0C';
/**
 * Differs from `uid` in the first byte only, so a comparison that skipped it would take the two
 * boards for one.
 */
const otherUid = 'FF02030405060708090A0B0C';

interface Board {
  readonly uid?: string;
  readonly address?: number;
  /** None for null. */
  readonly position?: number | null;
  readonly online?: boolean;
}

/**
 * An empty `Board` is thus the fitting one: address 5 at place 1:2:3, online. A missing `position`
 * falls back to 3, which is why a board without a place has to say null.
 */
function node({ uid: hex = uid, address = 5, position = 3, online = true }: Board): TargetNode {
  const firmware = { firmwareMajor: 1, firmwareMinor: 0, firmwarePatch: 0, revision: 1, capabilities: 0 };
  const identity = new TargetIdentity({ ...firmware, address, uid: bytesOfHex(hex), statusIndicationEnabled: true });
  const placement = position === null ? undefined : new TargetPlacement({ cabinet: 1, shelf: 2, position });
  return { identity, placement, online };
}

interface Recorded {
  readonly hub?: string;
  readonly uid?: string;
  readonly channel?: string;
}

/**
 * The default serial has spaces and small letters while the record says "KTH-1", so the rows also
 * show that both are normalized before they are compared.
 */
function resolve(recorded: Recorded, boards: readonly Board[], hubSerial: string | undefined = ' kth-1 ') {
  const words = { display_name: 'x', background_rgb: '#000000', target_light_on: false, sensor_enabled: true };
  const target = { ...words, id: 't', target_number: 3, mechanical_state: 'unknown', status: 'active' };
  const json = {
    cabinets: [
      {
        id: 'c',
        cabinet_number: 1,
        display_name: 'x',
        controller_reference: recorded.hub,
        shelves: [
          {
            id: 's',
            shelf_number: 2,
            display_name: 'x',
            targets: [{ ...target, hardware_uid: recorded.uid, controller_channel: recorded.channel }],
          },
        ],
      },
    ],
  };
  const [cabinet] = TargetLayout.fromJson(json).cabinets;
  const [shelf] = cabinet?.shelves ?? [];
  const [place] = shelf?.targets ?? [];
  if (!cabinet || !shelf || !place) throw new Error('The structure has one place.');
  const nodes = boards.map(node);
  const binding = resolveTargetStructureBinding({ cabinet, shelf, target: place, hubSerial, nodes });
  // Checked for each row besides its state: a board may be controlled only when the state is
  // `exact` or `provisional`, and then it is the first one listed.
  expect(binding.localControlTarget).toBe(['exact', 'provisional'].includes(binding.state) ? nodes[0] : undefined);
  return binding.state;
}

/**
 * Written differently from what the board reports, with separators, small letters and spaces
 * around the channel; `exact` is reached only if these do not count.
 */
const bound = { hub: 'KTH-1', uid: '01:02:03:04:05:06 07:08:09:0a:0b:0c', channel: ' 5 ' };

describe('a place for which the server knows a board', () => {
  // A row with a second board at address 6 that keeps the default position 3 gives `conflict`: its
  // UID and address differ, but it claims the same place. With no boards at all nobody contradicts
  // the record, so the state is only `unavailable`.
  it.each<[string, Recorded, Board[], string]>([
    ['all agree', {}, [{}], 'exact'],
    ['a board somewhere else stands by', {}, [{}, { uid: otherUid, address: 6, position: 4 }], 'exact'],
    ['another hub', { hub: 'KTH-2' }, [{}], 'unavailable'],
    ['no hub', { hub: undefined }, [{}], 'unavailable'],
    ['an UID that is none', { uid: uid.slice(1) }, [{}], 'conflict'],
    ['an address that is none', { channel: '255' }, [{}], 'conflict'],
    ['an address in words', { channel: 'five' }, [{}], 'conflict'],
    ['the board is silent', {}, [], 'unavailable'],
    ['somebody else has its address', {}, [{ uid: otherUid, position: 9 }], 'conflict'],
    ['somebody else has its place', {}, [{ uid: otherUid, address: 9 }], 'conflict'],
    ['the board has another address', {}, [{ address: 6 }], 'conflict'],
    ['the board names no place', {}, [{ position: null }], 'conflict'],
    ['the board names another place', {}, [{ position: 4 }], 'conflict'],
    ['two boards with one UID', {}, [{}, { address: 6, position: 4 }], 'conflict'],
    ['a second board at its address', {}, [{}, { uid: otherUid, position: 4 }], 'conflict'],
    ['a second board at its place', {}, [{}, { uid: otherUid, address: 6 }], 'conflict'],
  ])('%s: %s', (_, recorded, boards, state) => {
    // The row comes last in the spread and overrides `bound`; an explicit `hub: undefined`
    // therefore removes the recorded hub.
    expect(resolve({ ...bound, ...recorded }, boards)).toBe(state);
  });

  it('waits for the hub', () => {
    // The serial must be an empty string here: undefined would bring back the default of
    // `resolve`.
    expect(resolve(bound, [{}], '')).toBe('unavailable');
  });
});

describe('a place for which the server knows no board', () => {
  // Without UID and channel the place is looked up by what boards say of themselves. In the last
  // row only one board names place 1:2:3, yet both answer at address 5, so it is a `conflict`
  // rather than `provisional`.
  it.each<[string, Recorded, Board[], string]>([
    ['a board says that it hangs there', {}, [{}], 'provisional'],
    ['nobody says so', {}, [{ position: 4 }], 'unbound'],
    ['another hub has the cabinet', { hub: 'KTH-2' }, [{}], 'unavailable'],
    ['two boards say so', {}, [{}, { uid: otherUid, address: 6 }], 'conflict'],
    ['the board is off', {}, [{ online: false }], 'unavailable'],
    ['the board has no address yet', {}, [{ address: 0 }], 'unavailable'],
    ['the board has shown no UID', {}, [{ uid: '' }], 'unavailable'],
    ['its address is taken twice', {}, [{}, { uid: otherUid, position: 4 }], 'conflict'],
  ])('%s: %s', (_, recorded, boards, state) => {
    expect(resolve(recorded, boards)).toBe(state);
  });

  it('is nobody’s before the hub has spoken', () => {
    // Unlike a recorded place, which is `unavailable` without a hub serial, an unrecorded one is
    // `unbound`, even though a board names it.
    expect(resolve({}, [{}], '')).toBe('unbound');
  });
});
