import { unawaited } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import type { TargetHubSession } from '../domain';
import { HubDemonstration } from './demonstration/hub-demonstration';
import { HubFirmware } from './firmware/hub-firmware';
import { assembleHub } from './hub/assemble-hub';
import { type HubConnection, logPrefix } from './hub/hub-connection';
import { HubEvents } from './hub/hub-events';
import { HubJournal } from './hub/hub-journal';
import type { TargetHubOptions } from './hub/hub-options';
import type { HubParts } from './hub/hub-parts';
import { HubTargets } from './operations/hub-targets';
import { TargetPlaces } from './operations/target-places';
import type { TargetHub } from './target-hub';

/** The one hub of a location, with its targets. */
export class TargetHubController extends ChangeNotifier implements TargetHub {
  readonly link: HubConnection;
  readonly targets: HubTargets;
  readonly places: TargetPlaces;
  readonly firmware: HubFirmware;
  readonly demonstration: HubDemonstration;
  readonly journal: HubJournal;
  private readonly hub: HubParts;
  private readonly events: HubEvents;
  private shutdownDone: Promise<void> | undefined;

  constructor(options: TargetHubOptions) {
    super();
    this.hub = assembleHub(options, {
      changed: () => this.notify(),
      adoptDemonstration: (session) => this.demonstration.adopt(session),
      ready: (session) => this.ready(session),
      sessionEnded: () => this.sessionEnded(),
    });
    this.link = this.hub.connection;
    this.events = new HubEvents(this.hub, (fraction) => this.firmware.hubReceived(fraction));
    this.journal = new HubJournal(this.hub, () => this.events.hubScanRunning);
    this.targets = new HubTargets(this.hub);
    this.places = new TargetPlaces(this.hub, this.targets);
    this.demonstration = new HubDemonstration(this.hub);
    this.firmware = new HubFirmware(this.hub);
  }

  private ready(session: TargetHubSession): void {
    this.hub.clock.keepInStep(session);
    this.demonstration.follow();
    unawaited(this.places.addresses.settleMoved(), 'settle a target that was being moved', logPrefix);
    this.lookForFirmware();
  }

  private sessionEnded(): void {
    this.hub.traffic.linkLost();
    this.events.sessionEnded();
    this.demonstration.linkLost();
    this.firmware.offers.stopChecking();
  }

  private lookForFirmware(): void {
    unawaited(this.firmware.offers.checkFirmwareUpdates(), 'ask for newer firmware', logPrefix);
  }

  // --- Its life

  start(): void {
    if (this.disposed) return;
    this.link.start();
    this.lookForFirmware();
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
    return this.shutdownDone ?? Promise.resolve();
  }

  override dispose(): void {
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
