/*
 * Sends a target one order at a time and puts what came of it into the hub's list of nodes. An
 * order is audited, passes the door and then runs inside one routine that decides how much of its
 * result may still be shown. A stop takes a way of its own: it is counted, goes through another
 * entrance of the door and asks to be sent at once. The count of stops is the state kept here, and
 * longer procedures can read it to learn that somebody wants them to end.
 */
import { requireInRange } from '@/core/errors';
import { CycleCount, type TestLeds, targetCommands } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../data/client/hub-session';
import type { TargetLighting, TargetNode, TargetOperationAuditKind } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { lightingAfter } from '../hub/inventory/target-nodes';
import { haveStopped } from '../hub/link/stop-order';

/** The commands that a target's buttons send: raise 16, lower 17, stop 19, clear fault 20. */
type TargetButtonCommand = 16 | 17 | 19 | 20;

const mostCycles = 50_000;

/**
 * Stop has no entry because it is audited on its own path. The Record type demands a kind for the
 * other button commands, so one added to TargetButtonCommand does not compile until it is named
 * here.
 */
const auditKinds: Readonly<Record<Exclude<TargetButtonCommand, typeof targetCommands.stop>, TargetOperationAuditKind>> =
  {
    [targetCommands.raise]: 'raise',
    [targetCommands.lower]: 'lower',
    [targetCommands.clearFault]: 'clearFault',
  };

/** What is sent to a target by a single tap. */
export class QuickCommands {
  private readonly hub: HubParts;
  /**
   * The counts grow as long as this object lives; nothing here sets them back. A caller therefore
   * has to compare with the number it read at its own start, not with 0.
   */
  private readonly stops = new Map<number, number>();

  constructor(hub: HubParts) {
    this.hub = hub;
  }

  /** Its buttons may be used, also while the hub still looks for the others. */
  targetVerifiedForQuickCommands(address: number): boolean {
    return this.hub.door.isVerified(address);
  }

  /** How often somebody has stopped the target. A procedure that moves it again and again ends when the number grows. */
  stopsOf(address: number): number {
    return this.stops.get(address) ?? 0;
  }

  runTargetCommand(address: number, command: TargetButtonCommand): Promise<void> {
    if (command === targetCommands.stop) return this.stop(address);
    return this.hub.door.audited({ kind: auditKinds[command], address }, () =>
      this.move(address, (session) => session.command(address, command)),
    );
  }

  private stop(address: number): Promise<void> {
    const { door, reader, connection } = this.hub;
    // Counted before anything is awaited: whoever looks at stopsOf right after the press sees the
    // stop, even if the hub has yet to answer or the order fails later.
    this.stops.set(address, this.stopsOf(address) + 1);
    const work = async () => {
      const session = await haveStopped(connection, async (one, withinMs) => {
        // The time for an answer is set by haveStopped. It gets back the session on which the stop
        // was answered, so that the status below is asked on that same session.
        const options = { atOnce: true, resend: false, resultTimeoutMs: withinMs };
        await one.command(address, targetCommands.stop, options);
        return one;
      });
      // It stands, whatever becomes of the question.
      const status = await reader.status(session, address, { atOnce: true }).catch(() => undefined);
      return status ? { status } : {};
    };
    return door.audited({ kind: 'stop', address }, () => door.pass(address, () => this.show(address, work)));
  }

  /** 1 to 50000 times up and down. */
  async runTargetCycles(address: number, count: number): Promise<void> {
    // Checked before the audit begins, so a count such as 0 or 50001 is rejected without an audit
    // record and without anything being sent.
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
        // Read after the awaits, so the flag is put on the identity as it is now and not on an
        // older copy. If the node is gone meanwhile, no identity is handed on.
        const identity = this.hub.nodes.get(address)?.identity.copyWith({ statusIndicationEnabled: enabled });
        return { ...(identity && { identity }), ...(status && { status }) };
      }),
    );
  }

  /** Sends, then asks how the target is. */
  private move(address: number, send: (session: TargetHubSession) => Promise<unknown>): Promise<void> {
    return this.change(address, async (session) => {
      await send(session);
      const status = await this.hub.reader.status(session, address);
      return status ? { status } : {};
    });
  }

  private change(address: number, work: (session: TargetHubSession) => Promise<Partial<TargetNode>>): Promise<void> {
    const show = (session: TargetHubSession) => this.show(address, () => work(session));
    return this.hub.door.enter(address, show, { duringDiscovery: true });
  }

  /** What came of it shows, unless the hub has told something newer of this target meanwhile. */
  private async show(address: number, work: () => Promise<Partial<TargetNode>>): Promise<void> {
    const { nodes } = this.hub;
    // Both are taken before the work starts. Read after it, they could not tell whether the node
    // changed while the order was under way.
    const seen = nodes.latest(address);
    const before = nodes.get(address);
    const changes = await work();
    const node = nodes.get(address);
    // A target that was unknown before the order, or another board at the address after it, gets
    // nothing of the result, though the order itself has been sent.
    if (!before || node?.identity.uidHex !== before.identity.uidHex) return;
    if (!node.online || nodes.latest(address) !== seen) {
      // What the hub tells by itself never says how the lamps are.
      const { lighting, identity } = changes;
      // The status of the answer is left out here, because the target is offline or something
      // newer has been heard. The new lighting is therefore combined with the status that the node
      // has now.
      if (identity) nodes.update(address, { identity });
      if (lighting) nodes.update(address, { lighting: lightingAfter({ ...before, lighting }, node.status) });
      return;
    }
    if (changes.status) nodes.heardStatus(address, changes.status);
    nodes.heard(address, changes);
  }
}

function ledsMode({ override, green, red }: TestLeds): string {
  // Without override the colours do not count: green true still gives 'auto'. With override and
  // both colours false the result is 'off', which is a different setting from 'auto'.
  if (!override) return 'auto';
  if (green && red) return 'green_red';
  if (green) return 'green';
  return red ? 'red' : 'off';
}
