import type { TargetManagementController } from '../../application/target-management-controller';
import { placesOf, StructureIndex } from '../../domain/structure-binding';
import type { TargetHub } from '../../hardware/application/target-hub';
import { hubSerial, type TargetNode } from '../../hardware/domain';

type Management = Pick<TargetManagementController, 'canSendCommands' | 'canConfigure' | 'layout'>;
interface Hub {
  readonly link: Pick<TargetHub['link'], 'fleetInfo'>;
  readonly targets: Pick<TargetHub['targets'], 'ordered'>;
}

const sameUid = (node: TargetNode, uid: string) => node.identity.uidHex.toUpperCase() === uid.toUpperCase();

/** The board may be moved: it hangs at a place of the structure, and everybody agrees at which, under any address. */
export function canControlBoundTarget(management: Management, hub: Hub, uid: string): boolean {
  if (!management.canSendCommands) return false;
  const index = new StructureIndex(hub.link.fleetInfo?.serialNumber, hub.targets.ordered);
  return placesOf(management.layout).some((place) => {
    const node = place.target.status === 'active' ? index.resolve(place).localControlTarget : undefined;
    return node !== undefined && sameUid(node, uid);
  });
}

/** The board may be set up: it is the same hub as when its sheet was opened, and nobody else claims its address or place. */
export function canConfigureHardwareTarget(
  management: Management,
  hub: Hub,
  opened: { readonly uid: string; readonly hubSerial: string },
): boolean {
  if (!management.canConfigure || opened.hubSerial === '') return false;
  if (hubSerial(hub.link.fleetInfo?.serialNumber) !== opened.hubSerial) return false;
  const nodes = hub.targets.ordered;
  const [node, ...twins] = nodes.filter((one) => sameUid(one, opened.uid));
  if (!node || twins.length > 0) return false;
  const place = node.placement?.key;
  return nodes.every(
    (other) =>
      other === node ||
      (other.identity.address !== node.identity.address && (!place || other.placement?.key !== place)),
  );
}
