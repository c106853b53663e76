/*
 * Connects the virtual targets and carries frames to them. Events of each target are passed on
 * with the target they came from, so listeners need only the bus. `at` finds a target directly,
 * while `ask` sends a frame to each target and turns their answers into one gateway result.
 */
import { sleep } from '@/core/async';
import { Broadcast } from '@/core/state';
import { broadcastAddress, type TargetFrame, type TargetRawResult } from '@/platform/hub-wire';
import type { JournalEntry, VirtualTarget } from './target/virtual-target';

/** A target answers at once or not at all. */
const SILENCE_MS = 15;

/** The wire to which the hub's targets are connected. */
export class TargetBus {
  /** The target whose state changed. */
  readonly changed = new Broadcast<VirtualTarget>();
  readonly noted = new Broadcast<{ readonly target: VirtualTarget; readonly entry: JournalEntry }>();
  private readonly connected: VirtualTarget[] = [];

  constructor(targets: readonly VirtualTarget[]) {
    for (const target of targets) this.connect(target);
  }

  /**
   * The live list, not a copy: targets connected later appear in it.
   */
  get targets(): readonly VirtualTarget[] {
    return this.connected;
  }

  connect(target: VirtualTarget): void {
    this.connected.push(target);
    target.changed.listen(() => this.changed.emit(target));
    target.noted.listen((entry) => this.noted.emit({ target, entry }));
  }

  /** Whoever answers there alone. */
  at(address: number): VirtualTarget | undefined {
    // Two online targets with the same address hide each other, so the result is then undefined,
    // just as for an address nobody has.
    const [target, ...others] = this.connected.filter((each) => each.online && each.address === address);
    return others.length === 0 ? target : undefined;
  }

  async ask(frame: TargetFrame): Promise<TargetRawResult> {
    // Each target gets the frame, broadcasts included, before the result is chosen. A reply that
    // is lost below thus belongs to a request the target has already handled.
    const answers = this.connected.flatMap((target) => {
      const response = target.answer(frame);
      return response ? [{ target, response }] : [];
    });
    const [first] = answers;
    if (frame.destination === broadcastAddress) return { gatewayStatus: 'broadcastSent' };
    if (answers.length > 1) return { gatewayStatus: 'ioError' };
    if (first && first.target.loseReplies === 0) return { gatewayStatus: 'response', response: first.response };
    // With `loseReplies` at 2, two requests time out and the third is answered.
    if (first) first.target.loseReplies -= 1;
    await sleep(SILENCE_MS);
    return { gatewayStatus: 'timeout' };
  }
}
