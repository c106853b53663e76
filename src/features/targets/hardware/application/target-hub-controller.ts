/*
 * Ties one hub's parts into a single notifier that lives as long as the location is open. The
 * parts come ready from `assembleHub` and are handed out as they are, so callers work with them
 * directly and listen here for changes. `start` sets the link going and asks for newer firmware
 * without waiting for the answer. `dispose` ends everything once, and `shutdown` adds the means to
 * wait for the client to close.
 */
import { unawaited } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import type { HubDemonstration } from './demonstration/hub-demonstration';
import type { HubFirmware } from './firmware/hub-firmware';
import { assembleHub } from './hub/assemble-hub';
import { type HubConnection, logPrefix } from './hub/hub-connection';
import type { HubJournal } from './hub/hub-journal';
import type { TargetHubOptions } from './hub/hub-options';
import type { HubParts } from './hub/hub-parts';
import type { HubTraffic } from './hub/hub-traffic';
import type { HubTargets } from './operations/hub-targets';
import type { TargetPlaces } from './operations/target-places';
import type { TargetHub } from './target-hub';

/** The one hub of a location, with its targets. */
export class TargetHubController extends ChangeNotifier implements TargetHub {
  readonly link: HubConnection;
  readonly traffic: HubTraffic;
  readonly targets: HubTargets;
  readonly places: TargetPlaces;
  readonly firmware: HubFirmware;
  readonly demonstration: HubDemonstration;
  readonly journal: HubJournal;
  private readonly hub: HubParts;
  private shutdownDone: Promise<void> | undefined;

  constructor(options: TargetHubOptions) {
    super();
    // The callback is the parts' way to this notifier's listeners. It needs `this`, so `super()`
    // has run before it.
    const { hub, targets, places, firmware, demonstration, journal } = assembleHub(options, () => this.notify());
    this.hub = hub;
    this.link = hub.connection;
    this.traffic = hub.traffic;
    this.targets = targets;
    this.places = places;
    this.firmware = firmware;
    this.demonstration = demonstration;
    this.journal = journal;
  }

  // --- Its life

  start(): void {
    if (this.disposed) return;
    this.link.start();
    unawaited(this.firmware.offers.checkFirmwareUpdates(), 'ask for newer firmware', logPrefix);
  }

  serverIsBack(): void {
    unawaited(this.firmware.offers.checkAfterOutage(), 'ask for newer firmware', logPrefix);
  }

  notifyHubBindingChanged(): void {
    this.link.hubBindingChanged();
  }

  /** Completes when the hub's radio is free for the next location. */
  shutdown(): Promise<void> {
    this.dispose();
    // A second call gets the same promise, because `dispose` sets it only once. If closing the
    // client fails, whoever awaits this sees the failure.
    return this.shutdownDone ?? Promise.resolve();
  }

  override dispose(): void {
    // The stored promise doubles as the mark that disposal has happened, so the client is closed a
    // single time.
    if (this.shutdownDone) return;
    this.link.dispose();
    this.journal.evidence.dispose();
    this.firmware.offers.stopChecking();
    this.shutdownDone = this.hub.options.client.dispose();
    unawaited(this.shutdownDone, 'close the target hub', logPrefix);
    super.dispose();
  }

  // --- What is known

  get lastError() {
    return this.hub.news.lastError;
  }

  get pairingCompletedEvents() {
    return this.hub.options.client.pairingCompletedEvents;
  }

  externalBleBusy(): boolean {
    return this.hub.options.externalBleBusy();
  }

  get maintenanceGate() {
    return this.hub.options.maintenanceGate;
  }
}
