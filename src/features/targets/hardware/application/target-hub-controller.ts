import { unawaited } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import type { TestLeds } from '@/platform/hub-wire';
import type {
  TargetConfigField,
  TargetHallAutoCalibrationStatus,
  TargetHubSession,
  TargetLighting,
  TargetNode,
  TargetPlacement,
} from '../domain';
import { HubDemonstration } from './demonstration/hub-demonstration';
import { HubFirmware } from './firmware/hub-firmware';
import { assembleHub } from './hub/assemble-hub';
import { logPrefix } from './hub/hub-connection';
import { HubEvents } from './hub/hub-events';
import { HubJournal } from './hub/hub-journal';
import type { TargetHubOptions } from './hub/hub-options';
import type { HubParts } from './hub/hub-parts';
import { HallCalibration } from './operations/hall-calibration';
import { MotorSpeedCalibration, type OnSpeedProgress } from './operations/motor-speed-calibration';
import { MotorSteps } from './operations/motor-steps';
import { OwedSettings } from './operations/owed-settings';
import { QuickCommands } from './operations/quick-commands';
import { TargetAddresses } from './operations/target-addresses';
import { TargetPlaces } from './operations/target-places';
import { TargetProvisioning } from './operations/target-provisioning';
import { TargetSettings } from './operations/target-settings';
import type { ProvisionedTarget, TargetButtonCommand, TargetHub } from './target-hub';

/** The one hub of a location, with its targets. */
export class TargetHubController extends ChangeNotifier implements TargetHub {
  readonly journal: HubJournal;
  private readonly hub: HubParts;
  private readonly events: HubEvents;
  private readonly quick: QuickCommands;
  private readonly owedSettings: OwedSettings;
  private readonly settings: TargetSettings;
  private readonly steps: MotorSteps;
  private readonly speed: MotorSpeedCalibration;
  private readonly hall: HallCalibration;
  private readonly addresses: TargetAddresses;
  private readonly provisioning: TargetProvisioning;
  private readonly places: TargetPlaces;
  readonly demonstration: HubDemonstration;
  readonly firmware: HubFirmware;
  private shutdownDone: Promise<void> | undefined;

  constructor(options: TargetHubOptions) {
    super();
    this.hub = assembleHub(options, {
      changed: () => this.notify(),
      adoptDemonstration: (session) => this.demonstration.adopt(session),
      ready: (session) => this.ready(session),
      sessionEnded: () => this.sessionEnded(),
    });
    this.events = new HubEvents(this.hub, (fraction) => this.firmware.hubReceived(fraction));
    this.journal = new HubJournal(this.hub, () => this.events.hubScanRunning);
    this.quick = new QuickCommands(this.hub);
    this.owedSettings = new OwedSettings(this.hub);
    this.settings = new TargetSettings(this.hub, this.owedSettings);
    this.steps = new MotorSteps(this.hub, this.quick);
    this.speed = new MotorSpeedCalibration(this.hub, this.quick, this.owedSettings);
    this.hall = new HallCalibration(this.hub, this.quick);
    this.addresses = new TargetAddresses(this.hub);
    this.provisioning = new TargetProvisioning(this.hub, this.addresses);
    const { addresses, quick: commands, settings } = this;
    this.places = new TargetPlaces(this.hub, { addresses, commands, settings });
    this.demonstration = new HubDemonstration(this.hub);
    this.firmware = new HubFirmware(this.hub);
  }

  private ready(session: TargetHubSession): void {
    this.hub.clock.keepInStep(session);
    this.demonstration.follow();
    unawaited(this.addresses.settleMoved(), 'settle a target that was being moved', logPrefix);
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
    this.hub.connection.start();
    this.lookForFirmware();
  }

  serverIsBack(): void {
    unawaited(this.firmware.offers.checkAfterOutage(), 'ask for newer firmware', logPrefix);
  }

  retryNow(): Promise<void> {
    return this.hub.connection.retryNow();
  }

  notifyHubBindingChanged(): void {
    this.hub.connection.hubBindingChanged();
  }

  /** Completes when the hub's radio is free for the next location. */
  shutdown(): Promise<void> {
    this.dispose();
    return this.shutdownDone ?? Promise.resolve();
  }

  override dispose(): void {
    if (this.shutdownDone) return;
    this.hub.connection.dispose();
    this.journal.evidence.dispose();
    this.firmware.offers.stopChecking();
    this.shutdownDone = this.hub.options.client.dispose();
    unawaited(this.shutdownDone, 'close the target hub', logPrefix);
    super.dispose();
  }

  // --- What is known

  get phase() {
    return this.hub.connection.phase;
  }

  get session() {
    return this.hub.connection.session;
  }

  get hubFleetInfo() {
    return this.hub.connection.fleetInfo;
  }

  get lastError() {
    return this.hub.news.lastError;
  }

  get pairingCompletedEvents() {
    return this.hub.options.client.pairingCompletedEvents;
  }

  get nodes() {
    return this.hub.nodes.all;
  }

  get orderedTargets(): readonly TargetNode[] {
    return this.hub.nodes.ordered;
  }

  get busyTargetAddress() {
    return this.hub.traffic.busyTargetAddress;
  }

  externalBleBusy(): boolean {
    return this.hub.options.externalBleBusy();
  }

  get maintenanceGate() {
    return this.hub.options.maintenanceGate;
  }

  refreshInventory(): Promise<void> {
    return this.hub.inventory.refreshWhenFree();
  }

  // --- Calibrations

  positionTargetMotorSetting(address: number, field: TargetConfigField, steps: number): Promise<void> {
    return this.steps.position(address, field, steps);
  }

  jogTargetMotorSetting(address: number, field: TargetConfigField, delta: number): Promise<void> {
    return this.steps.jog(address, field, delta);
  }

  autoCalibrateTargetMotorSpeed(address: number, onProgress: OnSpeedProgress) {
    return this.speed.run(address, onProgress);
  }

  get targetsWithTrialSettings() {
    return this.owedSettings.targets;
  }

  autoCalibrateTargetHall(address: number, onProgress: (status: TargetHallAutoCalibrationStatus) => void) {
    return this.hall.calibrate(address, onProgress);
  }

  captureTargetHallCalibration(address: number, command: number) {
    return this.hall.capture(address, command);
  }

  // --- Addresses and places

  provisionFactoryTarget(newAddress: number, placement: TargetPlacement): Promise<TargetNode> {
    return this.provisioning.provisionFactory(newAddress, placement);
  }

  provisionTarget(target: ProvisionedTarget): Promise<void> {
    return this.provisioning.provision(target);
  }

  changeTargetAddress(previousAddress: number, newAddress: number): Promise<TargetNode> {
    return this.addresses.change(previousAddress, newAddress);
  }

  suggestFreeTargetAddress(options?: { readonly excludingAddress?: number }): number | undefined {
    return this.addresses.suggestFree(options);
  }

  setPlacement(address: number, placement: TargetPlacement): Promise<void> {
    return this.places.place(address, placement);
  }

  prepareTargetsForAutoNumbering(addresses: readonly number[]): Promise<void> {
    return this.places.prepare(addresses);
  }

  applyAutoNumberingShelf(shelf: Parameters<TargetPlaces['number']>[0]): Promise<void> {
    return this.places.number(shelf);
  }

  get unfinishedShelf(): TargetPlacement | undefined {
    return this.places.unfinishedShelf;
  }

  finishShelf(): Promise<void> {
    return this.places.finishShelf();
  }

  // --- Operations

  targetVerifiedForQuickCommands(address: number): boolean {
    return this.hub.door.isVerified(address);
  }

  runTargetCommand(address: number, command: TargetButtonCommand): Promise<void> {
    return this.quick.run(address, command);
  }

  runTargetCycles(address: number, count: number): Promise<void> {
    return this.quick.cycle(address, count);
  }

  setLighting(address: number, lighting: TargetLighting): Promise<void> {
    return this.quick.setLighting(address, lighting);
  }

  setTestLeds(address: number, leds: TestLeds): Promise<void> {
    return this.quick.setTestLeds(address, leds);
  }

  setStatusIndicationEnabled(address: number, enabled: boolean): Promise<void> {
    return this.quick.setStatusIndicationEnabled(address, enabled);
  }

  readTargetStatus(address: number) {
    return this.settings.readStatus(address);
  }

  readTargetSensors(address: number) {
    return this.settings.readSensors(address);
  }

  readTargetSettings(address: number) {
    return this.settings.readSettings(address);
  }

  readTargetLifetimeStatistics(address: number) {
    return this.settings.readLifetimeStatistics(address);
  }

  updateTargetConfiguration(address: number, field: TargetConfigField, value: number) {
    return this.settings.update(address, field, value);
  }
}
