import type { TargetHubSession } from '../../data/client/hub-session';
import { TargetHubException, type TargetNode } from '../../domain';
import type { HubParts } from './hub-parts';
import { hasUid } from './inventory/target-hydration';

/** The board at an address as somebody chose it: nothing meant for it ever reaches another one. */
export interface PinnedTarget {
  readonly session: TargetHubSession;
  readonly address: number;
  readonly uidHex: string;
  /** The target as it is now; fails when the session or the board is another one, or the board is gone. */
  require(): TargetNode;
}

interface PinWords {
  readonly unidentified: string;
  readonly changed: string;
}

/** Whatever was being done to it: this is why it cannot go on. */
export function silenceOf(address: number): TargetHubException {
  return new TargetHubException(`Мишень RS-485 №${address} не отвечает. Проверьте её питание и кабель.`);
}

export function pinTarget(
  { connection, nodes }: Pick<HubParts, 'connection' | 'nodes'>,
  address: number,
  { unidentified, changed }: PinWords,
): PinnedTarget {
  const { session } = connection;
  const chosen = nodes.get(address);
  if (!session?.open || !chosen || !hasUid(chosen)) throw new TargetHubException(unidentified);
  const { uidHex } = chosen.identity;
  const require = () => {
    const node = nodes.get(address);
    if (connection.session !== session || !session.open) throw new TargetHubException(changed);
    if (node && node.identity.uidHex !== uidHex) throw new TargetHubException(changed);
    if (!node?.online) throw silenceOf(address);
    return node;
  };
  return { session, address, uidHex, require };
}
