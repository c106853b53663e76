/*
 * Describes one finished or failed operation on target or hub hardware and turns it into the body
 * of the server's audit request. The fields are declared once in a table, from which record builds
 * the base class of the event. The event does not hold its entry id, its time or the target's id
 * on the server; whoever sends it hands these to toRequestJson. There the kind is translated into
 * the server's spelling.
 */
import { ifSet, wireEnum } from '@/core/json';
import { kept, record, withDefault } from '@/core/record';
import { formatUtc, type Instant } from '@/core/time/instant';
import type { TargetPlacement } from './target-models';

/**
 * Shares its name with the constant below, so one import brings both the union and its
 * translation.
 */
export type TargetOperationAuditKind =
  | 'raise'
  | 'lower'
  | 'cycle'
  | 'stop'
  | 'clearFault'
  | 'lighting'
  | 'indicators'
  | 'configuration'
  | 'hallCalibration'
  | 'placement'
  | 'rs485Address'
  | 'provision'
  | 'targetFirmware'
  | 'hubFirmware';
/**
 * On the left are the program's names, on the right the strings that enter the request; a string
 * on the right may change only together with its reader.
 */
export const TargetOperationAuditKind = wireEnum<TargetOperationAuditKind>('Unknown target operation: ', {
  raise: 'raise',
  lower: 'lower',
  cycle: 'cycle',
  stop: 'stop',
  clearFault: 'clear_fault',
  lighting: 'lighting',
  indicators: 'indicators',
  configuration: 'configuration',
  hallCalibration: 'hall_calibration',
  placement: 'placement',
  rs485Address: 'rs485_address',
  provision: 'provision',
  targetFirmware: 'target_firmware',
  hubFirmware: 'hub_firmware',
});

/**
 * Sent as it stands, so renaming a member changes the request.
 */
export type TargetOperationAuditResult = 'completed' | 'failed';

/**
 * Fields that admit undefined may be left out when an event is created.
 */
const audit = {
  kind: kept<TargetOperationAuditKind>(),
  result: kept<TargetOperationAuditResult>(),
  durationMs: kept<number>(),
  hubSerialNumber: kept<string | undefined>(),
  hubFirmwareVersion: kept<string | undefined>(),
  address: kept<number | undefined>(),
  targetUid: kept<string | undefined>(),
  targetSerialNumber: kept<string | undefined>(),
  targetFirmwareVersion: kept<string | undefined>(),
  placement: kept<TargetPlacement | undefined>(),
  /** What only this kind of operation has to tell. */
  auditDetails: withDefault(kept<Readonly<Record<string, unknown>>>(), {}),
  errorMessage: kept<string | undefined>(),
  gatewayStatus: kept<string | undefined>(),
  targetStatus: kept<number | undefined>(),
};

/** What was done to the targets' hardware, for the records of the server. */
export class TargetOperationAuditEvent extends record(audit) {
  /** `targetId`: the target of the server's structure to which this hardware is bound. */
  toRequestJson(entry: { readonly clientEventId: string; readonly eventAt: Instant; readonly targetId?: string }) {
    // What is unknown stays undefined here and drops out when the body becomes JSON. The duration
    // is cut to whole milliseconds. auditDetails is spread last, so an entry there replaces a
    // fixed detail of the same name.
    return {
      client_event_id: entry.clientEventId,
      target_id: entry.targetId,
      operation: TargetOperationAuditKind.toWire(this.kind),
      result: this.result,
      event_at: formatUtc(entry.eventAt),
      hub_serial_number: this.hubSerialNumber,
      rs485_address: this.address,
      placement: ifSet(this.placement, ({ cabinet, shelf, position }) => ({
        cabinet_number: cabinet,
        shelf_number: shelf,
        target_number: position,
      })),
      details: {
        duration_ms: Math.trunc(this.durationMs),
        hub_firmware_version: this.hubFirmwareVersion,
        target_uid: this.targetUid,
        target_serial_number: this.targetSerialNumber,
        target_firmware_version: this.targetFirmwareVersion,
        gateway_status: this.gatewayStatus,
        target_status: this.targetStatus,
        ...this.auditDetails,
      },
      error_message: this.errorMessage,
    };
  }
}
