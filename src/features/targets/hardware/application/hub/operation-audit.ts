import { messageOf } from '@/core/errors';
import { logFailure } from '@/core/log';
import {
  type HubOccupation,
  TargetCommandException,
  TargetOperationAuditEvent,
  type TargetOperationAuditKind,
  type TargetPlacement,
} from '../../domain';
import type { HubConnection } from './hub-connection';
import type { TargetNodes } from './inventory/target-nodes';

const longestMessage = 255;

export interface AuditedOperation {
  readonly kind: TargetOperationAuditKind;
  readonly address?: number | undefined;
  readonly details?: Readonly<Record<string, unknown>>;
  /** Where they are not those of the target known at the address. */
  readonly placement?: TargetPlacement;
  readonly targetUid?: string;
  readonly targetSerialNumber?: string;
  /** It takes more than one turn at the door: between them nothing else is begun. */
  readonly occupies?: HubOccupation;
  /** False at the end: another operation has recorded itself instead. */
  readonly shouldRecordResult?: () => boolean;
}

interface AuditParts {
  readonly connection: HubConnection;
  readonly nodes: TargetNodes;
  readonly record: (event: TargetOperationAuditEvent) => Promise<void>;
}

/** Writes down what was done to the targets, whether it succeeded or not. */
export class OperationAudit {
  private readonly parts: AuditParts;

  constructor(parts: AuditParts) {
    this.parts = parts;
  }

  /** Ends as the work ends, once its record is handed over. */
  async run<T>(operation: AuditedOperation, work: () => Promise<T>): Promise<T> {
    const known = this.known(operation);
    const start = performance.now();
    const record = async (outcome: Pick<TargetOperationAuditEvent, 'result'> & Partial<TargetOperationAuditEvent>) => {
      if (operation.shouldRecordResult?.() === false) return;
      await this.deliver(
        new TargetOperationAuditEvent({ ...known, ...outcome, durationMs: performance.now() - start }),
      );
    };
    try {
      const result = await work();
      await record({ result: 'completed' });
      return result;
    } catch (error) {
      await record({ result: 'failed', errorMessage: onOneLine(messageOf(error)), ...refusalOf(error) });
      throw error;
    }
  }

  /** As it was before the operation. */
  private known({ kind, address, details, ...given }: AuditedOperation) {
    const { connection, nodes } = this.parts;
    const node = address === undefined ? undefined : nodes.get(address);
    return {
      kind,
      address,
      auditDetails: details ?? {},
      hubSerialNumber: connection.fleetInfo?.serialNumber,
      hubFirmwareVersion: connection.session?.firmwareRevision,
      targetUid: given.targetUid ?? (node?.identity.uidHex || undefined),
      targetSerialNumber: given.targetSerialNumber ?? node?.identity.serialNumber,
      targetFirmwareVersion: node?.identity.firmwareVersion,
      placement: given.placement ?? node?.placement,
    };
  }

  private async deliver(event: TargetOperationAuditEvent): Promise<void> {
    try {
      await this.parts.record(event);
    } catch (error) {
      logFailure('queue Target operation audit', error);
    }
  }
}

function refusalOf(error: unknown) {
  if (!(error instanceof TargetCommandException)) return {};
  return { gatewayStatus: error.gatewayStatus, targetStatus: error.targetStatus };
}

function onOneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim().slice(0, longestMessage);
}
