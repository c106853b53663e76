/*
 * Turns demonstration orders into fleet requests of one session and decodes the status that comes
 * back. The three ways to start share `start`, which cleans and checks the addresses; starting,
 * stopping and asking for the status all end in `ask`. A counter of stops connects the orders: a
 * start remembers the count it began with and gives up once a later stop has raised it.
 */
import { requireInRange } from '@/core/errors';
import {
  fleetOperations,
  requireFleetOk,
  type TargetDemoKind,
  TargetDemoRequest,
  TargetSequentialDemoStatus,
} from '@/platform/hub-wire';
import { delaysMs, maxTargetDemoDelayMs, type TargetDemoSettings, TargetHubException } from '../../domain';
import type { TargetHubSession } from './hub-session';

const mostTargets = 125;
/** What the hub knows without asking its targets it tells at once. Stop must not wait long behind a lost answer. */
const promptMs = 1500;

export class DemoRequests {
  private readonly session: Pick<TargetHubSession, 'fleetRequest'>;
  private stops = 0;

  constructor(session: Pick<TargetHubSession, 'fleetRequest'>) {
    this.session = session;
  }

  getSequentialDemoStatus(): Promise<TargetSequentialDemoStatus> {
    return this.ask({ action: 'status' }, promptMs);
  }

  stopSequentialDemo(withinMs = promptMs): Promise<TargetSequentialDemoStatus> {
    // Raised before the request is made, so a start that is still waiting finds out even if this
    // stop gets no answer.
    this.stops += 1;
    return this.ask({ action: 'stop' }, withinMs, { atOnce: true });
  }

  startSequentialDemo(addresses: readonly number[]): Promise<TargetSequentialDemoStatus> {
    return this.start('sequential', addresses, 1);
  }

  startExhibitionDemo(addresses: readonly number[]): Promise<TargetSequentialDemoStatus> {
    return this.start('exhibition', addresses, 1);
  }

  startRandomRangeDemo(addresses: readonly number[]): Promise<TargetSequentialDemoStatus> {
    return this.start('randomRange', addresses, 2);
  }

  async configureSequentialDemoTiming(settings: TargetDemoSettings): Promise<void> {
    const delays = delaysMs(settings);
    // Every delay is checked before anything is encoded, so one bad value means that nothing is
    // sent.
    for (const delay of delays) requireInRange(delay, 0, maxTargetDemoDelayMs, 'demo delay', 'Invalid value');
    const request = TargetDemoRequest.encode({ action: 'timing', delaysMs: delays });
    requireFleetOk(await this.session.fleetRequest(request), fleetOperations.demo);
  }

  private async start(demo: TargetDemoKind, targets: readonly number[], fewest: number) {
    // Duplicates go before counting: [5, 5] is one address, too few for the random range demo,
    // which needs two. As the method is async, a refusal arrives as a rejected promise.
    const addresses = [...new Set(targets)];
    requireInRange(addresses.length, fewest, mostTargets, 'addresses');
    for (const address of addresses) requireInRange(address, 1, 254, 'address', 'Invalid value');
    // Example: the start keeps 0, a stop makes the field 1, and `check` then throws instead of
    // letting the older start follow the stop.
    const { stops } = this;
    const check = () => {
      if (this.stops !== stops) throw new TargetHubException('Демо остановлено.');
    };
    return this.ask({ action: 'start', demo, addresses }, undefined, { check });
  }

  private async ask(
    request: TargetDemoRequest,
    timeoutMs?: number,
    order?: Parameters<TargetHubSession['fleetRequest']>[2],
  ): Promise<TargetSequentialDemoStatus> {
    const answer = await this.session.fleetRequest(TargetDemoRequest.encode(request), timeoutMs, order);
    return TargetSequentialDemoStatus.decode(answer);
  }
}
