/*
 * Turns the structure into the list of addresses that a demonstration is started with. It walks
 * the places, resolves each active one against the hub's boards and gathers those online. Any
 * conflict at an active place, or an empty result, ends it with an error to show the operator.
 */
import type { TargetLayout } from '@/features/range/domain';
import { placesOf, StructureIndex } from '../../domain/structure-binding';
import { TargetHubException, type TargetNode } from '../../hardware/domain';

/** The boards that a demonstration moves, in the order in which their targets hang. Fails when one could be mistaken. */
export function targetDemoAddressesForStructure(
  hubSerial: string | undefined,
  nodes: readonly TargetNode[],
  layout: TargetLayout | undefined,
): readonly number[] {
  if (!layout) throw new TargetHubException('Структура мишеней не загружена');
  const index = new StructureIndex(hubSerial, nodes);
  const addresses = new Set<number>();
  for (const place of placesOf(layout)) {
    const { cabinet, shelf, target } = place;
    // Skipped before it is resolved, so a conflict at a place out of use does not prevent the
    // demonstration.
    if (target.status !== 'active') continue;
    const { state, localControlTarget: node } = index.resolve(place);
    if (state === 'conflict') {
      const where = `Шкаф ${cabinet.cabinetNumber}, полка ${shelf.shelfNumber}, ${target.displayName}`;
      throw new TargetHubException(`${where}: обнаружен конфликт UID, RS-485 адреса или позиции`);
    }
    // Places without a board, or whose board is offline, are passed over without an error.
    if (node?.online) addresses.add(node.identity.address);
  }
  if (addresses.size === 0) throw new TargetHubException('Нет доступных мишеней с однозначной связью с платой');
  return [...addresses];
}
