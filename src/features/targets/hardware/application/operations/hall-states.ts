import { hallStage, targetCapabilities } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../data/client/hub-session';
import { TargetCommandException, type TargetHallCalibration, type TargetNode } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { LaterWork } from '../hub/later-work';

interface Known {
  readonly session: TargetHubSession | undefined;
  /** None: the target does not tell. */
  readonly calibration: TargetHallCalibration | undefined;
}

/**
 * Which targets have no calibration of their magnetic sensor: it is lost with the first of its three steps. Each is asked
 * once in every session, one after another, while nobody else needs the hub.
 */
export class HallStates {
  private readonly hub: HubParts;
  private readonly states = new Map<string, Known>();
  private readonly later: LaterWork;

  constructor(hub: HubParts) {
    this.hub = hub;
    this.later = new LaterWork(hub, {
      what: 'ask a target for its calibration',
      isOpen: () => true,
      goOn: () => this.askNext(),
    });
    this.later.changed();
  }

  isMissing(uid: string): boolean {
    const calibration = this.states.get(uid)?.calibration;
    return calibration !== undefined && (calibration.stageFlags & hallStage.raisedFree) === 0;
  }

  learn(uid: string, calibration: TargetHallCalibration | undefined): void {
    this.states.set(uid, { session: this.hub.connection.session, calibration });
    this.hub.news.changed();
  }

  private async askNext(): Promise<void> {
    const { nodes, connection } = this.hub;
    const { session } = connection;
    const isUnknown = ({ identity }: TargetNode) => this.states.get(identity.uidHex)?.session !== session;
    const next = nodes.ordered.find((node) => node.online && tellsCalibration(node) && isUnknown(node));
    if (!session || !next) return;
    const { address, uidHex } = next.identity;
    try {
      const ask = () => session.targets.getHallCalibration(address);
      this.learn(uidHex, await connection.exchange(session, ask));
    } catch (error) {
      if (!(error instanceof TargetCommandException)) throw error;
      // The others are not to wait for one that does not tell.
      this.learn(uidHex, this.states.get(uidHex)?.calibration);
    }
  }
}

function tellsCalibration({ identity }: TargetNode): boolean {
  return identity.uidHex !== '' && (identity.capabilities & targetCapabilities.hallCalibration) !== 0;
}
