/*
 * Checks the rules that tie boards to places: which ones a demonstration moves, which place a new
 * board is offered, and when an open target may be controlled or configured. Each case builds a
 * small structure of one shelf and sets fake boards against it, so the results follow from UIDs,
 * addresses, places and serial numbers alone.
 */
import { expect, it } from 'vitest';
import { TargetLayout } from '@/features/range/domain';
import { freePlace } from '../../domain/structure-binding';
import { targetNode } from '../../hardware/testing/fake-target-hub';
import { targetDemoAddressesForStructure } from './target-demo';
import { canConfigureHardwareTarget, canControlBoundTarget } from './target-rights';

/**
 * The same serial number is the cabinet's controller reference in `structure`, which is what links
 * that cabinet to this hub.
 */
const hubFleetInfo = { bootId: 7, serialNumber: 'KTH-0001' };

/** One shelf, whose targets hang where the boards of the same number say that they hang. */
function structure(...targets: { number: number; status?: string; uid?: string }[]): TargetLayout {
  // Targets are active and without a recorded board unless a case says otherwise. A UID is entered
  // together with a channel equal to the target's number, as a record of the server would name
  // both.
  return TargetLayout.fromJson({
    cabinets: [
      {
        id: 'c',
        cabinet_number: 1,
        display_name: 'Шкаф 1',
        controller_reference: hubFleetInfo.serialNumber,
        shelves: [
          {
            id: 's',
            shelf_number: 1,
            display_name: 'Полка 1',
            targets: targets.map(({ number, status = 'active', uid }) => ({
              id: `t${number}`,
              target_number: number,
              display_name: `Мишень ${number}`,
              status,
              ...(uid && { hardware_uid: uid, controller_channel: String(number) }),
            })),
          },
        ],
      },
    ],
  });
}

it('a demonstration moves the targets as they hang, but no more than can be told apart', () => {
  // The third board is offline, so target 3 has a board but cannot take part.
  const nodes = [targetNode({ address: 1 }), targetNode({ address: 2 }), targetNode({ address: 3, online: false })];
  const demo = (layout: TargetLayout | undefined) =>
    targetDemoAddressesForStructure(hubFleetInfo.serialNumber, nodes, layout);
  // Listed as 3, 2, 1, yet the result is 1, 2: the order follows the target numbers, not the order
  // in the JSON.
  expect(demo(structure({ number: 3 }, { number: 2 }, { number: 1 }))).toEqual([1, 2]);
  // The foreign UID at target 2 would be a conflict, but maintenance takes the place out before it
  // is resolved. The next case has the same UID at an active target and throws.
  expect(demo(structure({ number: 1 }, { number: 2, status: 'maintenance', uid: 'f'.repeat(24) }))).toEqual([1]);
  expect(() => demo(structure({ number: 1 }, { number: 2, uid: 'f'.repeat(24) }))).toThrow(
    'Шкаф 1, полка 1, Мишень 2: обнаружен конфликт',
  );
  expect(() => demo(structure({ number: 3 }))).toThrow('Нет доступных мишеней');
  expect(() => demo(undefined)).toThrow('Структура мишеней не загружена');
});

it('a new board is offered the first place where neither server nor hub know one', () => {
  // Target 1 is taken by a server record and target 2 by the hub's board, which leaves 3 and 4.
  // The key 1:1:3 reads cabinet, shelf, target. For a hub with another serial number this cabinet
  // offers nothing.
  const layout = structure({ number: 3 }, { number: 4 }, { number: 1, uid: 'f'.repeat(24) }, { number: 2 });
  const offered = (serial: string) => freePlace(layout, serial, [targetNode({ address: 2 })])?.key;
  expect([offered(hubFleetInfo.serialNumber), offered('KTH-0002')]).toEqual(['1:1:3', undefined]);
});

it('an open target loses its rights when another board or hub takes its place', () => {
  const node = targetNode({ address: 1 });
  const uid = node.identity.uidHex;
  const management = { canSendCommands: true, canConfigure: true, layout: structure({ number: 1 }) };
  const control = (nodes = [node]) =>
    canControlBoundTarget(management, { link: { fleetInfo: hubFleetInfo }, targets: { ordered: nodes } }, uid);
  const configure = (nodes = [node], serialNumber = 'KTH-0001') =>
    canConfigureHardwareTarget(
      management,
      { link: { fleetInfo: { ...hubFleetInfo, serialNumber } }, targets: { ordered: nodes } },
      { uid, hubSerial: 'KTH-0001' },
    );
  expect([control(), configure()]).toEqual([true, true]);
  // The same UID at the same place under address 9 keeps control: the address alone does not
  // matter there.
  expect(control([targetNode({ address: 9, place: [1, 1, 1], uid })])).toBe(true);
  // A second board that claims the place of the first. Neither can be told to be the right one, so
  // both rights are lost.
  const intruder = targetNode({ address: 2, place: [1, 1, 1] });
  expect([control([node, intruder]), configure([node, intruder])]).toEqual([false, false]);
  // First another board has taken over address 1, then the hub lists no boards at all; the UID of
  // the opened target is missing in both.
  expect([control([targetNode({ address: 1, uid: 'e'.repeat(24) })]), configure([], 'KTH-0001')]).toEqual([
    false,
    false,
  ]);
  // The board is unchanged, but it is reached through a hub other than the one at opening.
  expect(configure([node], 'KTH-0002')).toBe(false);
});
