import type { TargetLayout } from '@/features/range/domain';
import { StructureIndex } from '../../domain/structure-binding';
import { TargetHubException, type TargetNode } from '../../hardware/domain';

const byNumber =
  <T>(numberOf: (item: T) => number) =>
  (a: T, b: T) =>
    numberOf(a) - numberOf(b);

/** The boards that a demonstration moves, in the order in which their targets hang. Fails when one could be mistaken. */
export function targetDemoAddressesForStructure(
  hubSerial: string | undefined,
  nodes: readonly TargetNode[],
  layout: TargetLayout | undefined,
): readonly number[] {
  if (!layout) throw new TargetHubException('Структура мишеней не загружена');
  const index = new StructureIndex(hubSerial, nodes);
  const addresses = new Set<number>();
  for (const cabinet of layout.cabinets.toSorted(byNumber((one) => one.cabinetNumber))) {
    for (const shelf of cabinet.shelves.toSorted(byNumber((one) => one.shelfNumber))) {
      for (const target of shelf.targets.toSorted(byNumber((one) => one.targetNumber))) {
        if (target.status !== 'active') continue;
        const { state, localControlTarget: node } = index.resolve({ cabinet, shelf, target });
        if (state === 'conflict') {
          throw new TargetHubException(`${target.displayName}: обнаружен конфликт UID, RS-485 адреса или позиции`);
        }
        if (node?.online) addresses.add(node.identity.address);
      }
    }
  }
  if (addresses.size === 0) throw new TargetHubException('Нет доступных мишеней с однозначной связью с платой');
  return [...addresses];
}
