/*
 * Answers the requests that concern the hub itself rather than one of its targets. The first byte
 * of a body chooses an entry in `answers`, which decodes the body, calls the part of the hub
 * concerned and encodes the result. Requests that cannot be served become a status without data,
 * while unexpected errors go on to the caller.
 */
import { FormatError } from '@/core/errors';
import {
  fleetOk,
  fleetOperations,
  HubFleetInfo,
  HubTimeSyncRequest,
  HubTimeSyncSample,
  TargetDemoRequest,
  TargetFirmwareLockRequest,
  type TargetFleetResult,
  type TargetFleetStatus,
  TargetInventoryPage,
  TargetInventoryRequest,
  TargetRescan,
  TargetSequentialDemoStatus,
} from '@/platform/hub-wire';
import type { VirtualHub } from './virtual-hub';

type Answer = (hub: VirtualHub, body: Uint8Array) => TargetFleetResult;

function told(operation: number, status: TargetFleetStatus): TargetFleetResult {
  return { operation, status, data: new Uint8Array() };
}

const answers: Readonly<Record<number, Answer>> = {
  [fleetOperations.hubInfo]: ({ clock, serial }) => HubFleetInfo.encode({ bootId: clock.bootId, serialNumber: serial }),
  [fleetOperations.timeSync]: ({ clock }, body) => {
    // One reading serves as both the receive and the send time, so the hub seems to take no time
    // over its answer. `BigInt` throws on a fraction, so the clock has to give whole microseconds.
    const now = BigInt(clock.timeUs);
    const times = { hubReceiveUs: now, hubSendUs: now, bootId: clock.bootId };
    // The fields of the request go back with the sample; the hub's times come last and would win
    // over fields of the same name.
    return HubTimeSyncSample.encode({ ...HubTimeSyncRequest.decode(body), ...times });
  },
  [fleetOperations.inventory]: ({ watch }, body) => {
    const { cursorAddress, limit } = TargetInventoryRequest.decode(body);
    return TargetInventoryPage.encode(watch.page(cursorAddress, limit));
  },
  [fleetOperations.rescan]: ({ watch }) => TargetRescan.encode(watch.rescan()),
  [fleetOperations.automation]: (hub) => {
    hub.startReporting();
    return fleetOk(fleetOperations.automation);
  },
  [fleetOperations.firmwareLock]: ({ watch }, body) => {
    const { address, locked } = TargetFirmwareLockRequest.decode(body);
    return told(fleetOperations.firmwareLock, watch.lock(address, locked));
  },
  [fleetOperations.demo]: ({ show }, body) => {
    const request = TargetDemoRequest.decode(body);
    const status = show.carryOut(request);
    // New timing is confirmed without data; the other actions get the status as it stands right
    // after the request, when a show has barely begun.
    return request.action === 'timing' ? fleetOk(fleetOperations.demo) : TargetSequentialDemoStatus.encode(status);
  },
  [fleetOperations.hubFirmwareBegin]: ({ flash }, body) => told(fleetOperations.hubFirmwareBegin, flash.begin(body)),
  [fleetOperations.hubFirmwareChunk]: ({ flash }, body) => told(fleetOperations.hubFirmwareChunk, flash.chunk(body)),
  [fleetOperations.hubFirmwareEnd]: ({ flash }) => told(fleetOperations.hubFirmwareEnd, flash.finish()),
  [fleetOperations.hubFirmwareAbort]: ({ flash }) => {
    flash.abort();
    return fleetOk(fleetOperations.hubFirmwareAbort);
  },
  [fleetOperations.hubFirmwareStatus]: ({ flash }) => flash.status,
};

/** What a console can ask of the hub itself. */
export function answerFleetRequest(hub: VirtualHub, body: Uint8Array): TargetFleetResult {
  // An empty body counts as operation 0. The byte is not cut off: the entries get the whole body,
  // so their decoders must expect it.
  const operation = body[0] ?? 0;
  const answer = answers[operation];
  if (!answer) return told(operation, 'unsupported');
  try {
    return answer(hub, body);
  } catch (error) {
    // Only malformed input is the console's mistake; hiding other errors behind `badRequest` would
    // conceal failures of the simulator.
    if (error instanceof FormatError) return told(operation, 'badRequest');
    throw error;
  }
}
