/*
 * Turns the order in which somebody lowers targets by hand into positions on a shelf. Starting
 * claims the hub, raises the usable targets and remembers their UIDs by address; a timer then asks
 * the uncounted ones for their status and records those that have come down. Finishing halts the
 * timer, lets a running look end, checks that the targets rest as counted and writes the places.
 * Starting and finishing exclude each other through one work marker, and failures become error
 * text for listeners. The owner must dispose of it, since that is what releases the hub.
 */
import { tryAll } from '@/core/async';
import { unawaited } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import { instantFromMs } from '@/core/time/instant';
import { targetCommands } from '@/platform/hub-wire';
import type { TargetHub } from '../../hardware/application/target-hub';
import {
  type PlacedBoard,
  type TargetAutoNumberingCapture,
  TargetAutoNumberingPlan,
  TargetHubBusyException,
  TargetHubException,
  type TargetNode,
  TargetPlacement,
  type TargetStatus,
  targetAutoNumberingPlacements,
} from '../../hardware/domain';
import { targetErrorText } from '../target-error-text';

const pollMs = 300;
/** What the server can record of a shelf. */
const mostPositions = 64;

/**
 * Ends the polling, unlike other failures of a look: the remembered UIDs no longer describe the
 * boards on the line.
 */
class InventoryChanged extends TargetHubException {
  constructor() {
    super('Состав мишеней изменился; начните нумерацию заново.');
  }
}

/** The counting goes on by itself. */
class Interrupted extends TargetHubException {}

const allMustAnswer = 'Для нумерации все обнаруженные мишени должны быть на связи.';
const ifOneIsGone = 'Если какую-то сняли, закройте окно и нажмите «Повторить опрос».';
const linkIsLost = 'Связь с Target Hub прервалась. Счёт продолжится, когда она вернётся.';

/** Numbers the targets of a shelf in the order in which somebody lowers them by hand. */
export class ShelfNumbering extends ChangeNotifier {
  /**
   * Set once the targets have been raised. Until then nothing can be captured or finished.
   */
  plan: TargetAutoNumberingPlan | undefined;
  captures: readonly TargetAutoNumberingCapture[] = [];
  errorText: string | undefined;
  work: 'preparing' | 'finishing' | undefined;
  private readonly hub: TargetHub;
  /** UIDs of all raised targets by address. */
  private expected: ReadonlyMap<number, string> = new Map();
  private timer: ReturnType<typeof setInterval> | undefined;
  /**
   * The look under way, if there is one. It keeps looks from overlapping and lets finish wait for
   * the last of them.
   */
  private poll: Promise<void> | undefined;
  /** The next look that succeeds takes it back. What kept the shelf from being written stays. */
  private pollError: string | undefined;
  /** Since the last whole look nobody could see what was lowered. */
  private wasInterrupted = false;
  private releaseHub: (() => void) | undefined;

  constructor(hub: TargetHub) {
    super();
    this.hub = hub;
  }

  /**
   * Does not wait for a look under way; captureNext checks for disposal after each status it reads
   * and then records nothing more.
   */
  override dispose(): void {
    this.stopPolling();
    this.releaseHub?.();
    super.dispose();
  }

  /** Raises all targets: whoever then lowers some shows where the shelf is. */
  async start(shelf: { readonly cabinet: number; readonly shelf: number }): Promise<void> {
    await this.during('preparing', async () => {
      const plan = new TargetAutoNumberingPlan(shelf);
      // Position 1 stands for the whole shelf here. Checking it before the hub is claimed and the
      // targets rise means that a shelf outside the structure moves nothing.
      this.hub.places.requireInStructure(new TargetPlacement({ ...shelf, position: 1 }));
      // The claim outlives a failed start, and a second attempt reuses it instead of taking
      // another. It ends with dispose.
      this.releaseHub ??= this.hub.traffic.begin('numbering');
      const targets = this.hub.targets.ordered;
      if (targets.some(({ online }) => !online)) {
        throw new TargetHubException(`${allMustAnswer} ${ifOneIsGone}`);
      }
      // Targets left out here are neither raised nor read later, because the looks go through the
      // remembered addresses alone.
      const usable = targets
        .map(({ identity }) => identity)
        .filter(
          ({ address, uidHex }) => uidHex !== '' && this.hub.targets.commands.targetVerifiedForQuickCommands(address),
        );
      if (usable.length === 0) throw new TargetHubException('Нет доступных мишеней для нумерации.');
      await this.hub.places.prepareTargetsForAutoNumbering(usable.map(({ address }) => address));
      this.expected = new Map(usable.map(({ address, uidHex }) => [address, uidHex]));
      // Comes last, so a failure in any step before it leaves no plan, and the polling below does
      // not begin.
      this.plan = plan;
    });
    if (this.plan) this.startPolling();
  }

  /** While all of them rise: whatever moves stands still, and no other begins. False when one may still be moving. */
  async stop(): Promise<boolean> {
    // Gives 1 for a target that is moving and 0 otherwise, so the descending sort puts moving ones
    // first: with 1 at rest and 2 moving, the order is 2, 1.
    const isMoving = ({ status }: TargetNode) => Number(status !== undefined && status.operation !== 'none');
    // While they are read anew nobody knows which of them answer.
    const targets = this.hub.targets.ordered.filter(({ online }) => online || this.hub.link.phase !== 'ready');
    const stops = targets
      .toSorted((a, b) => isMoving(b) - isMoving(a))
      .map(
        ({ identity }) =>
          () =>
            this.hub.targets.commands.runTargetCommand(identity.address, targetCommands.stop),
      );
    // Does not go through during, which would refuse it while start is still at work. The first
    // failure supplies the text, but any failure makes the result false.
    const failures = await tryAll(stops, 'parallel');
    if (failures.length > 0) this.showError(`Не удалось остановить мишени: ${targetErrorText(failures[0])}`);
    return failures.length === 0;
  }

  /** Writes the places. Gives the targets that do not answer and get theirs later, or nothing when it has failed. */
  async finish(): Promise<readonly PlacedBoard[] | undefined> {
    const { plan } = this;
    if (!plan || this.captures.length === 0) return undefined;
    this.stopPolling();
    let silent: readonly PlacedBoard[] | undefined;
    await this.during('finishing', async () => {
      // The line serves one question at a time.
      await this.poll;
      // Silent targets are passed over, as their state cannot be read. With the link down none
      // counts as silent, so the check throws and nothing is written.
      for (const address of this.expected.keys()) if (!this.isSilent(address)) await this.requireSettled(address);
      const placements = targetAutoNumberingPlacements(plan, this.captures);
      silent = await this.hub.places.applyAutoNumberingShelf({ ...plan, placements });
    });
    // After a failure the count goes on from the captures already made.
    if (!silent) this.startPolling();
    return silent;
  }

  /**
   * Lets one piece of work run at a time and turns its failure into error text instead of a
   * rejection. False means refused or failed.
   */
  private async during(work: 'preparing' | 'finishing', run: () => Promise<void>): Promise<boolean> {
    if (this.work) return false;
    this.work = work;
    this.showError(undefined);
    try {
      await run();
      return true;
    } catch (error) {
      this.errorText = targetErrorText(error);
      return false;
    } finally {
      // Cleared before listeners are told, so they see the end of the work and its error in one
      // notification.
      this.work = undefined;
      this.notify();
    }
  }

  private startPolling(): void {
    if (this.disposed || this.timer !== undefined) return;
    this.timer = setInterval(() => {
      // A look may take longer than the interval. If it lasts 700 ms, the ticks that come
      // meanwhile join it instead of sending further questions.
      this.poll ??= this.lookForLowered().finally(() => {
        this.poll = undefined;
      });
      unawaited(this.poll, 'look for a lowered target');
    }, pollMs);
  }

  private stopPolling(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  /** An answer that got lost does not end the numbering: the next look tells. */
  private async lookForLowered(): Promise<void> {
    try {
      await this.captureNext();
      // Takes back the message only if it came from a look; an error from finish differs from
      // pollError and stays.
      if (this.pollError !== undefined && this.errorText === this.pollError) this.showError(undefined);
      this.pollError = undefined;
    } catch (error) {
      if (error instanceof InventoryChanged) this.stopPolling();
      if (error instanceof Interrupted) this.wasInterrupted = true;
      // While start or finish runs, the error text belongs to them. A busy hub is no news either,
      // since the next tick asks again.
      if (this.work || error instanceof TargetHubBusyException) return;
      // Why the shelf could not be written matters more.
      if (this.errorText !== undefined && this.errorText !== this.pollError) return;
      this.pollError = targetErrorText(error);
      this.showError(this.pollError);
    }
  }

  /** One at a time. Of several that were lowered unseen nobody could say which was the first. */
  private async captureNext(): Promise<void> {
    const lowered: number[] = [];
    // Counted targets are not asked again here; whether they stayed down is checked in finish.
    const awaited = [...this.expected.keys()].filter((address) => !this.isCaptured(address));
    const silent = awaited.filter((address) => this.isSilent(address));
    for (const address of awaited) {
      if (silent.includes(address)) continue;
      const { raised, operation } = await this.statusOf(address);
      if (this.disposed) return;
      // A target on its way down is not counted until it has come to rest.
      if (raised || operation !== 'none') continue;
      lowered.push(address);
      // Normally the first one found is enough, and another waits for the next look. After an
      // interruption the search goes on, because it must know whether there are several.
      if (!this.wasInterrupted) break;
    }
    if (lowered.length > 1) {
      const names = lowered.map((address) => `№${address}`).join(', ');
      throw new TargetHubException(
        `Пока не было связи, опущено несколько мишеней: RS-485 ${names}. Поднимите их вручную и опустите по одной.`,
      );
    }
    // Reached only by a look that found at most one. When several are down, the throw above keeps
    // the mark, so the next look searches them all again until one remains.
    this.wasInterrupted = false;
    for (const address of lowered) this.capture(address);
    // Reported after the capture, so a target without power does not hold up the counting of the
    // others.
    if (silent.length > 0) {
      const names = silent.map((address) => `№${address}`).join(', ');
      throw new TargetHubException(
        `Не отвечает и пока не считается: RS-485 ${names}. Проверьте питание и кабель или продолжайте без неё.`,
      );
    }
  }

  private capture(address: number): void {
    const { plan } = this;
    if (!plan) return;
    if (this.captures.length >= mostPositions) {
      throw new TargetHubException(`В одной полке нельзя пронумеровать больше ${mostPositions} мишеней.`);
    }
    // The order is counted from 0 and the position from 1: with two captures made, the next has
    // order 2 and is checked as position 3. A refusal here leaves the captures as they were.
    this.hub.places.requireInStructure(new TargetPlacement({ ...plan, position: this.captures.length + 1 }));
    const uid = this.expected.get(address) ?? '';
    const capture = { address, uid, capturedAt: instantFromMs(Date.now()), order: this.captures.length };
    this.captures = [...this.captures, capture];
    this.notify();
  }

  /**
   * The counted targets must be down and the others up, all at rest. A target that is down but
   * uncounted would be missing from the places written, so it stops the writing until a later look
   * has counted it.
   */
  private async requireSettled(address: number): Promise<void> {
    const { raised, operation } = await this.statusOf(address);
    const name = `Мишень RS-485 №${address}`;
    if (operation !== 'none') {
      throw new TargetHubException(`Дождитесь остановки мишени RS-485 №${address}.`);
    }
    if (this.isCaptured(address) && raised) {
      throw new TargetHubException(`${name} должна оставаться опущенной перед записью.`);
    }
    if (!this.isCaptured(address) && !raised) {
      throw new TargetHubException(
        `${name} уже опущена, но ещё не зафиксирована. Дождитесь её появления в счётчике и повторите.`,
      );
    }
  }

  /**
   * A fault is thrown, not returned, so it ends the look or the writing that asked.
   */
  private async statusOf(address: number): Promise<TargetStatus> {
    this.requirePresent(address);
    const status = await this.hub.targets.settings.readTargetStatus(address);
    if (status.fault !== 'none') {
      throw new TargetHubException(`Мишень RS-485 №${address} сообщает ошибку.`);
    }
    return status;
  }

  private requirePresent(address: number): void {
    if (this.hub.link.phase !== 'ready') throw new Interrupted(linkIsLost);
    const node = this.hub.targets.nodes.get(address);
    // The same address with a different UID means that another board answers there, and its
    // captures could not be relied on.
    if (node?.identity.uidHex !== this.expected.get(address)) throw new InventoryChanged();
  }

  /**
   * A node that has vanished from the list counts as silent too. Without a ready link nobody is
   * called silent; requirePresent then reports the interruption instead.
   */
  private isSilent(address: number): boolean {
    return this.hub.link.phase === 'ready' && !this.hub.targets.nodes.get(address)?.online;
  }

  private isCaptured(address: number): boolean {
    return this.captures.some((capture) => capture.address === address);
  }

  private showError(text: string | undefined): void {
    this.errorText = text;
    this.notify();
  }
}
