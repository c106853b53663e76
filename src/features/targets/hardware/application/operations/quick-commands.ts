import { requireInRange } from '@/core/errors';
import { CycleCount, type TestLeds, targetCommands } from '@/platform/hub-wire';
import type { TargetHubSession, TargetLighting, TargetNode, TargetOperationAuditKind } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import type { Entry } from '../hub/operation-door';
import { lightingAfter } from '../hub/target-nodes';
import type { TargetButtonCommand } from '../target-hub';

const mostCycles = 50_000;

const auditKinds: Readonly<Record<TargetButtonCommand, TargetOperationAuditKind>> = {
  [targetCommands.raise]: 'raise',
  [targetCommands.lower]: 'lower',
  [targetCommands.stop]: 'stop',
  [targetCommands.clearFault]: 'clearFault',
};

/** What is sent to a target by a single tap. */
export class QuickCommands {
  private readonly hub: HubParts;
  private readonly stops = new Map<number, number>();

  constructor(hub: HubParts) {
    this.hub = hub;
  }

  /** How often somebody has stopped the target. A procedure that moves it again and again ends when the number grows. */
  stopsOf(address: number): number {
    return this.stops.get(address) ?? 0;
  }

  run(address: number, command: TargetButtonCommand): Promise<void> {
    const isStop = command === targetCommands.stop;
    if (isStop) this.stops.set(address, this.stopsOf(address) + 1);
    // A calibration leaves the door free between two of its steps: there the stop gets through.
    const entry = isStop ? { duringDemo: true, waits: true } : {};
    return this.hub.door.audited({ kind: auditKinds[command], address }, () =>
      this.move(address, (session) => session.command(address, command), entry),
    );
  }

  async cycle(address: number, count: number): Promise<void> {
    requireInRange(count, 1, mostCycles, 'count');
    const payload = CycleCount.encode(count);
    await this.hub.door.audited({ kind: 'cycle', address, details: { cycles: count } }, () =>
      this.move(address, (session) => session.command(address, targetCommands.cycle, { payload })),
    );
  }

  setLighting(address: number, lighting: TargetLighting): Promise<void> {
    const { front, red, green, blue } = lighting;
    return this.hub.door.audited({ kind: 'lighting', address, details: { front, red, green, blue } }, () =>
      this.change(address, async (session) => ({ lighting: await session.targets.setLighting(address, lighting) })),
    );
  }

  setTestLeds(address: number, leds: TestLeds): Promise<void> {
    const { green, red } = leds;
    const details = { mode: ledsMode(leds), green, red };
    return this.hub.door.audited({ kind: 'indicators', address, details }, () =>
      this.move(address, (session) => session.targets.setTestLeds(address, leds)),
    );
  }

  setStatusIndicationEnabled(address: number, enabled: boolean): Promise<void> {
    const details = { mode: enabled ? 'auto' : 'disabled', status_indication_enabled: enabled };
    return this.hub.door.audited({ kind: 'indicators', address, details }, () =>
      this.change(address, async (session) => {
        await session.targets.setStatusIndicationEnabled(address, enabled);
        const status = await this.hub.reader.status(session, address);
        const identity = this.hub.nodes.get(address)?.identity.copyWith({ statusIndicationEnabled: enabled });
        return { ...(identity && { identity }), ...(status && { status }) };
      }),
    );
  }

  /** Sends, then asks how the target is. */
  private move(address: number, send: (session: TargetHubSession) => Promise<unknown>, entry?: Entry): Promise<void> {
    const work = async (session: TargetHubSession) => {
      await send(session);
      const status = await this.hub.reader.status(session, address);
      return status ? { status } : {};
    };
    return this.change(address, work, entry);
  }

  /** What came of it shows, unless the hub has told something newer of this target meanwhile. */
  private async change(
    address: number,
    work: (session: TargetHubSession) => Promise<Partial<TargetNode>>,
    entry?: Entry,
  ): Promise<void> {
    const { door, nodes } = this.hub;
    const enter = { duringDiscovery: true, ...entry };
    const show = async (session: TargetHubSession) => {
      const seen = nodes.latest(address);
      const before = nodes.get(address);
      const changes = await work(session);
      const node = nodes.get(address);
      if (!before || node?.identity.uidHex !== before.identity.uidHex) return;
      if (!node.online || nodes.latest(address) !== seen) {
        // What the hub tells by itself never says how the lamps are.
        const { lighting, identity } = changes;
        if (identity) nodes.update(address, { identity });
        if (lighting) nodes.update(address, { lighting: lightingAfter({ ...before, lighting }, node.status) });
        return;
      }
      if (changes.status) nodes.heardStatus(address, changes.status);
      nodes.heard(address, changes);
    };
    await door.enter(address, show, enter);
  }
}

function ledsMode({ override, green, red }: TestLeds): string {
  if (!override) return 'auto';
  if (green && red) return 'green_red';
  if (green) return 'green';
  return red ? 'red' : 'off';
}
