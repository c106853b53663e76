import type { TargetGatewayStatus } from '@/platform/hub-wire';
import type { HubOccupation } from './hub-occupation';

/** The link to the hub, or what the hub said, does not do. */
export class TargetHubException extends Error {
  override readonly name: string = 'TargetHubException';
}

/** The session to which a request or a procedure belonged is over. */
export class TargetHubSessionEndedException extends TargetHubException {
  override readonly name = 'TargetHubSessionEndedException';
}

/** The machine does not search by itself, and among the hubs that somebody has chosen for it the right one is not. */
export class TargetHubChoiceException extends TargetHubException {
  override readonly name = 'TargetHubChoiceException';
}

/** The site that publishes the firmware does not answer: neither the hub nor a target can help it. */
export class FirmwareSiteException extends TargetHubException {
  override readonly name = 'FirmwareSiteException';

  constructor() {
    super('Сайт с прошивками недоступен. Проверьте интернет.');
  }
}

/** Something else has the hub for itself: the same may be tried again in a moment. */
export class TargetHubBusyException extends TargetHubException {
  override readonly name = 'TargetHubBusyException';

  /** None: a single command. */
  readonly by: HubOccupation | undefined;

  constructor(message = 'Another target command is in progress', by?: HubOccupation) {
    super(message);
    this.by = by;
  }
}

/** A target refused a command, or the command did not reach it. The link to the hub works. */
export class TargetCommandException extends TargetHubException {
  override readonly name = 'TargetCommandException';
  readonly gatewayStatus: TargetGatewayStatus;
  /** Only when the target itself refused. */
  readonly targetStatus?: number;

  constructor(message: string, gatewayStatus: TargetGatewayStatus, targetStatus?: number) {
    super(message);
    this.gatewayStatus = gatewayStatus;
    this.targetStatus = targetStatus;
  }
}
