import { unawaited } from '@/core/log';
import { type OwedTargetSettings, type TargetConfiguration, trialFields } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { LaterWork } from '../hub/later-work';
import { SettingsTarget } from './target-settings';

/** In a trial the target stays up for so long that one sees whether it falls. */
export const trialHoldMs = 1000;

export interface TargetOfTrial {
  readonly uid: string;
  /** Like 1-2-3; empty for a target without one. */
  readonly place: string;
}

/**
 * The operator's settings of targets that still have those of a trial, because something broke their calibration off. Each
 * gets them back when it answers again and stands still.
 */
export class OwedSettings {
  private readonly hub: HubParts;
  private readonly owed = new Map<string, OwedTargetSettings>();
  /** Their calibration runs: the trial's settings are in use. */
  private readonly inTrial = new Set<string>();
  private readonly later: LaterWork;

  constructor(hub: HubParts) {
    this.hub = hub;
    this.later = new LaterWork(hub, {
      what: 'give targets their settings back',
      isOpen: () => this.owed.size > 0,
      goOn: () => this.giveAllBack(),
    });
    unawaited(this.recall(), 'find out which targets still have the settings of a trial');
  }

  /** Those behind the present hub. */
  get targets(): readonly TargetOfTrial[] {
    const hubSerial = this.hub.connection.fleetInfo?.serialNumber ?? '';
    return [...this.owed]
      .filter(([uid, owed]) => !this.inTrial.has(uid) && owed.hubSerial === hubSerial)
      .map(([uid, { place }]) => ({ uid, place }));
  }

  /** As the operator wants it. Somebody may have set the target at another console since. */
  corrected(uid: string, configuration: TargetConfiguration): TargetConfiguration {
    const wanted = this.owed.get(uid);
    if (!wanted || configuration.value('cycleAfterRaiseWaitMs') !== trialHoldMs) return configuration;
    return trialFields.reduce((all, field) => all.updating(field, wanted[field]), configuration);
  }

  /** From before the first trial on, so that nothing can come in between. */
  async during<T>(address: number, operators: TargetConfiguration, trials: () => Promise<T>): Promise<T> {
    const { nodes, connection } = this.hub;
    const { identity, placement } = nodes.get(address) ?? {};
    const uid = identity?.uidHex ?? '';
    this.inTrial.add(uid);
    try {
      this.owed.set(uid, {
        hallStabilizeMs: operators.value('hallStabilizeMs'),
        cycleAfterRaiseWaitMs: operators.value('cycleAfterRaiseWaitMs'),
        hubSerial: connection.fleetInfo?.serialNumber ?? '',
        place: placement ? [placement.cabinet, placement.shelf, placement.position].join('-') : '',
      });
      await this.keep();
      return await trials();
    } finally {
      this.inTrial.delete(uid);
      this.changed();
    }
  }

  /** The target has the operator's settings. */
  async settle(uid: string): Promise<void> {
    if (!this.owed.delete(uid)) return;
    await this.keep();
    this.changed();
  }

  private async recall(): Promise<void> {
    const kept = await this.hub.options.placements.readOwedSettings();
    for (const [uid, settings] of kept) if (!this.owed.has(uid)) this.owed.set(uid, settings);
    this.changed();
  }

  private keep(): Promise<void> {
    return this.hub.options.placements.writeOwedSettings(this.owed);
  }

  private changed(): void {
    const { connection, news } = this.hub;
    this.later.changed();
    if (!connection.disposed) news.changed();
  }

  private async giveAllBack(): Promise<void> {
    for (const { uid } of this.targets) {
      const node = this.hub.nodes.answering(uid);
      if (node?.status?.operation === 'none') await this.giveBack(uid, node.identity.address);
    }
  }

  private async giveBack(uid: string, address: number): Promise<void> {
    const isDone = await this.hub.door.enter(address, async (session) => {
      const status = await this.hub.reader.status(session, address);
      if (status?.operation !== 'none' || status.motorEnabled) return false;
      const target = new SettingsTarget(this.hub, address);
      await target.requireSameBoard();
      const present = await target.ask(() => session.targets.getConfiguration(address));
      await target.change(present, this.corrected(uid, present));
      return true;
    });
    if (isDone) await this.settle(uid);
  }
}
