/*
 * Sends the movements of recorded targets to the server and then trims the controller's list of
 * them. A pass walks the transitions in order, matches each to a target of the layout and hands
 * over a record that also carries the state before the movement. Keys of accepted movements are
 * remembered, so later passes skip them; a refused or failed one is offered again while the
 * controller still holds it.
 */
import { logFailure } from '@/core/log';
import type { TimedTargetTransition } from '../../domain';
import type { PersistenceOptions } from './hardware-persistence-bridge';
import { movedAt, stateRecord, stateWord } from './hit-records';
import { RecordedTargets } from './recorded-targets';

/** Movements of targets that the structure does not know may become known. So many of them are kept. */
const mostUnknown = 1024;
/** A shot further away than this in time cannot have made a target fall. */
const nearUs = 2_000_000;

/** Tells the server how the targets move. */
export class StateDelivery {
  private readonly options: PersistenceOptions;
  private readonly delivered = new Set<string>();
  private readonly lastStates = new Map<string, string>();

  constructor(options: PersistenceOptions) {
    this.options = options;
  }

  isDelivered(provenanceKey: string): boolean {
    return this.delivered.has(provenanceKey);
  }

  async pass(): Promise<void> {
    const { controller, authoritativeLayout } = this.options;
    if (!controller.serverClockAvailable) return;
    const layout = authoritativeLayout();
    if (!layout) return;
    const targets = new RecordedTargets(layout);
    for (const transition of controller.transitions) {
      const { provenanceKey } = transition;
      // Without a key a repeat could not be recognised, so such a movement is not sent.
      if (provenanceKey === undefined || this.delivered.has(provenanceKey)) continue;
      try {
        if (await this.deliver(transition, targets)) this.delivered.add(provenanceKey);
      } catch (error) {
        logFailure('queue the state of a target', error, '[TargetHub] ');
      }
    }
    this.forgetUseless();
  }

  /** False: it is offered again. */
  private async deliver(transition: TimedTargetTransition, targets: RecordedTargets): Promise<boolean> {
    const target = targets.find(transition);
    const at = movedAt(transition);
    if (!target || at === undefined) return false;
    const known = target.mechanicalState === 'unknown' ? '' : target.mechanicalState;
    // The first record of a target takes its previous value from the layout, where 'unknown'
    // becomes an empty string. Later ones take the last accepted word.
    const previousValue = this.lastStates.get(target.id) ?? known;
    const record = stateRecord(transition, at, { id: target.id, previousValue });
    if (!(await this.options.persistTargetState(record))) return false;
    // Set after acceptance, so that a refused record does not become the previous value of the
    // next one.
    this.lastStates.set(target.id, stateWord(transition));
    return true;
  }

  /** Test series and demonstrations move targets tens of thousands of times. */
  private forgetUseless(): void {
    const { controller, sourcesTerminal } = this.options;
    const { transitions } = controller;
    const isOver = sourcesTerminal();
    // Until the sources are terminal a shot may still arrive, so eligible movements are kept
    // without looking at shot times.
    const shotTimes = isOver ? [...controller.sourceShotEvents.values()].map(({ occurredAt }) => occurredAt) : [];
    const isNearShot = ({ timeUs }: TimedTargetTransition) => shotTimes.some((at) => Math.abs(at - timeUs) < nearUs);
    const isUseless = (transition: TimedTargetTransition) =>
      !transition.isHitEligible || (isOver && !isNearShot(transition));
    const isKnown = ({ provenanceKey }: TimedTargetTransition) =>
      provenanceKey !== undefined && this.delivered.has(provenanceKey);
    const useless = transitions.filter(isUseless);
    const unknown = useless.filter((one) => !isKnown(one));
    // Delivered useless movements all go; of the undelivered ones the last 1024 stay. With 1500 of
    // them the slice names the first 476, with 1000 it names none.
    controller.dropTransitions(new Set([...useless.filter(isKnown), ...unknown.slice(0, -mostUnknown)]));
    this.forgetDelivered();
  }

  private forgetDelivered(): void {
    // Above 2048 keys, those whose movement the controller no longer holds are removed. The key of
    // a held movement must stay, or it would be sent twice.
    if (this.delivered.size <= 2 * mostUnknown) return;
    const held = new Set(this.options.controller.transitions.map(({ provenanceKey }) => provenanceKey));
    for (const key of this.delivered) if (!held.has(key)) this.delivered.delete(key);
  }
}
