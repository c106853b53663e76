/*
 * Asks the hub about its fleet and sets fleet-wide switches, each method encoding one request and
 * decoding its answer. Methods that only change something turn a bad status into an error through
 * `requireFleetOk`. Clock synchronisation differs: it builds its own exchange, so that both
 * readings of the local clock lie close to the sending and the receiving.
 */
import { requireInRange } from '@/core/errors';
import {
  automationRequest,
  fleetOperations,
  HubFleetInfo,
  HubTimeSyncRequest,
  HubTimeSyncSample,
  requireFleetOk,
  TargetFirmwareLockRequest,
  TargetFleetResult,
  TargetInventoryPage,
  TargetInventoryRequest,
  TargetRescan,
} from '@/platform/hub-wire';
import { TargetHubException } from '../../domain';
import type { TargetHubSession } from './hub-session';

export interface HubTimeSyncExchange {
  readonly sample: HubTimeSyncSample;
  readonly phoneSendUs: number;
  readonly phoneReceiveUs: number;
}

export class FleetRequests {
  private readonly session: TargetHubSession;

  constructor(session: TargetHubSession) {
    this.session = session;
  }

  async getHubFleetInfo(): Promise<HubFleetInfo> {
    return HubFleetInfo.decode(await this.session.fleetRequest(HubFleetInfo.request));
  }

  async getInventoryPage(cursorAddress: number): Promise<TargetInventoryPage> {
    // The cursor may be 0, which is no target address in the demo requests, where addresses begin
    // at 1.
    requireInRange(cursorAddress, 0, 254, 'cursorAddress');
    return TargetInventoryPage.decode(await this.session.fleetRequest(TargetInventoryRequest.encode(cursorAddress)));
  }

  /** Gives the generation of the inventory that the hub begins. */
  async rescan(): Promise<number> {
    return TargetRescan.decode(await this.session.fleetRequest(TargetRescan.request));
  }

  async setAutomation(): Promise<void> {
    const result = await this.session.fleetRequest(automationRequest, undefined, { beginsReport: true });
    requireFleetOk(result, fleetOperations.automation);
  }

  async setTargetOtaLock(address: number, locked: boolean): Promise<void> {
    const result = await this.session.fleetRequest(TargetFirmwareLockRequest.encode({ address, locked }));
    requireFleetOk(result, fleetOperations.firmwareLock);
  }

  /** Never asked twice: a repeated question would have the time of the first one. */
  async synchronizeHubClock(clock: { readonly nowUs: number }, nonce: number): Promise<HubTimeSyncExchange> {
    // Set inside the callback below and read again after the answer, for the echo check and the
    // returned exchange.
    let phoneSendUs = 0;
    const result = await this.session.fleetExchange(() => {
      // Read while the request is being built, not when the method is called, so time spent before
      // that does not count as travel time. `BigInt` throws on fractions, so the clock must give
      // whole microseconds.
      phoneSendUs = clock.nowUs;
      return {
        body: HubTimeSyncRequest.encode({ nonce, phoneSendUs: BigInt(phoneSendUs) }),
        // The clock is read before the body is decoded, which keeps decoding time out of the
        // measurement.
        read: ({ body }) => ({ phoneReceiveUs: clock.nowUs, ...TargetFleetResult.decode(body) }),
        resend: false,
      };
    });
    const sample = HubTimeSyncSample.decode(result);
    // The answer must repeat this nonce and send time and come from the boot the session was
    // opened with. A restarted hub would have another clock, and its sample would be useless here.
    const echoed =
      sample.nonce === nonce &&
      sample.phoneSendUs === BigInt(phoneSendUs) &&
      sample.bootId === this.session.info.bootId;
    if (!echoed) throw new TargetHubException('Invalid Hub TIME_SYNC echo');
    return { sample, phoneSendUs, phoneReceiveUs: result.phoneReceiveUs };
  }
}
