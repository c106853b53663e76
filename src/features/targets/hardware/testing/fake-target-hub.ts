/*
 * Plays the target hub for screens under test, with state that the test sets and operations that
 * are mocks, and no device underneath. Each part of the hub is a small class with plain fields.
 * The show method copies changes into them and then notifies the listeners; a field assigned
 * directly reaches a screen only with the next notification. Mocks succeed with a simple value or,
 * where a result cannot be made up, reject until the test scripts one. The builders at the end
 * supply sessions, targets and statuses with usable defaults.
 */
import { vi } from 'vitest';
import type { BlePairingCompleted } from '@/core/bluetooth/pairing';
import { bytesOfHex } from '@/core/bytes';
import { Broadcast, ChangeNotifier } from '@/core/state';
import type { Instant } from '@/core/time/instant';
import { EquipmentMaintenanceGate } from '@/features/devices/application/equipment-maintenance-gate';
import { type HubFleetInfo, hasCapabilities, TargetStatus } from '@/platform/hub-wire';
import { bleId } from '@/platform/ports';
import type { ShownDemonstration } from '../application/demonstration/hub-demonstration';
import type { OfferedFirmware } from '../application/firmware/firmware-offers';
import type { ShownFirmware } from '../application/firmware/hub-firmware';
import { HitEvidence } from '../application/hits/evidence';
import type { ShownHubSession, ShownLink } from '../application/hub/hub-connection';
import { HubTraffic, type ShownTraffic } from '../application/hub/hub-traffic';
import type { ShownTargets } from '../application/operations/hub-targets';
import type { ShownPlaces } from '../application/operations/target-places';
import type { TargetHub } from '../application/target-hub';
import {
  type HubOccupation,
  type TargetFirmwareRelease,
  type TargetHubConnectionPhase,
  TargetIdentity,
  type TargetIdentityFields,
  type TargetNode,
  TargetPlacement,
} from '../domain';

/**
 * Taken from the application's interfaces, so a mock that no longer fits the real signature fails
 * to compile.
 */
type Commands = ShownTargets['commands'];
type Settings = ShownTargets['settings'];
type Hall = ShownTargets['hall'];
type Addresses = ShownPlaces['addresses'];
type Provisioning = ShownPlaces['provisioning'];

/**
 * For operations where resolving is all the answer a screen needs.
 */
const done = async () => undefined;

/** The result belongs to the test. */
function unscripted(name: string): () => Promise<never> {
  // Rejects instead of throwing at the call, so the error arrives where the caller awaits, and it
  // names the mock to script.
  return async () => {
    throw new Error(`The test gives no result for ${name}.`);
  };
}

/** What `show` changes. */
interface Changes {
  readonly link?: Partial<FakeLink>;
  /**
   * Pick leaves out the mocks, which a test scripts directly.
   */
  readonly targets?: Partial<Pick<FakeTargets, 'nodes' | 'busyAddress' | 'withTrialSettings'>>;
  readonly firmware?: Partial<Pick<FakeFirmware, 'release' | 'transfer'>>;
  /**
   * Kept apart from firmware, although it lies under it: Object.assign copies one level only and
   * would replace the whole offers object.
   */
  readonly offers?: Partial<FakeOffers>;
}

/**
 * Starts as an established connection. Phase and session do not follow each other, so a test that
 * shows a lost hub has to change both.
 */
class FakeLink implements ShownLink {
  isSought = true;
  isForOperator = true;
  phase: TargetHubConnectionPhase = 'ready';
  session: ShownHubSession | undefined = hubSession();
  /**
   * The boot id equals the one in hubSession; keep them equal where the test means the same start
   * of the hub.
   */
  fleetInfo: HubFleetInfo | undefined = { bootId: 7, serialNumber: 'KTH-0001' };
  readonly retryNow = vi.fn<ShownLink['retryNow']>(done);
}

class FakeTargets implements ShownTargets {
  nodes: ReadonlyMap<number, TargetNode> = new Map();
  busyAddress: number | undefined = undefined;
  withTrialSettings: ShownTargets['withTrialSettings'] = [];
  readonly refreshInventory = vi.fn<ShownTargets['refreshInventory']>(done);
  /**
   * The check looks at the shown nodes at the time of the call, and an unknown address counts as
   * not verified. The commands change no node: a test that expects a target to appear raised has
   * to show it so.
   */
  readonly commands = {
    targetVerifiedForQuickCommands: vi.fn<Commands['targetVerifiedForQuickCommands']>(
      (address) => this.nodes.get(address)?.online ?? false,
    ),
    runTargetCommand: vi.fn<Commands['runTargetCommand']>(done),
    runTargetCycles: vi.fn<Commands['runTargetCycles']>(done),
    setLighting: vi.fn<Commands['setLighting']>(done),
    setTestLeds: vi.fn<Commands['setTestLeds']>(done),
    setStatusIndicationEnabled: vi.fn<Commands['setStatusIndicationEnabled']>(done),
  };
  /**
   * Only the status has a default answer, taken from the shown node or else raised and idle.
   */
  readonly settings = {
    readTargetStatus: vi.fn<Settings['readTargetStatus']>(
      async (address) => this.node(address).status ?? targetStatus(),
    ),
    readTargetSensors: vi.fn<Settings['readTargetSensors']>(unscripted('readTargetSensors')),
    readTargetSettings: vi.fn<Settings['readTargetSettings']>(unscripted('readTargetSettings')),
    readTargetLifetimeStatistics: vi.fn<Settings['readTargetLifetimeStatistics']>(
      unscripted('readTargetLifetimeStatistics'),
    ),
    updateTargetConfiguration: vi.fn<Settings['updateTargetConfiguration']>(unscripted('updateTargetConfiguration')),
  };
  readonly steps = {
    positionTargetMotorSetting: vi.fn<ShownTargets['steps']['positionTargetMotorSetting']>(done),
    jogTargetMotorSetting: vi.fn<ShownTargets['steps']['jogTargetMotorSetting']>(done),
  };
  readonly speed = {
    autoCalibrateTargetMotorSpeed: vi.fn<ShownTargets['speed']['autoCalibrateTargetMotorSpeed']>(
      unscripted('autoCalibrateTargetMotorSpeed'),
    ),
  };
  /**
   * No sensor is missing by default, but both calibrations need a result from the test.
   */
  readonly hall = {
    isMissing: vi.fn<Hall['isMissing']>(() => false),
    autoCalibrateTargetHall: vi.fn<Hall['autoCalibrateTargetHall']>(unscripted('autoCalibrateTargetHall')),
    captureTargetHallCalibration: vi.fn<Hall['captureTargetHallCalibration']>(
      unscripted('captureTargetHallCalibration'),
    ),
  };

  /**
   * In the order in which the targets were given, not sorted by address or place.
   */
  get ordered(): readonly TargetNode[] {
    return [...this.nodes.values()];
  }

  /**
   * An address that is not shown gets a fresh default target, so operations on it still resolve.
   * That target is not added to the nodes.
   */
  node(address: number): TargetNode {
    return this.nodes.get(address) ?? targetNode({ address });
  }
}

class FakePlaces implements ShownPlaces {
  unfinishedShelf: TargetPlacement | undefined = undefined;
  /**
   * This and the next field get their types from the constructor, where the targets they answer
   * from are at hand.
   */
  readonly addresses;
  readonly provisioning;
  readonly setPlacement = vi.fn<ShownPlaces['setPlacement']>(done);
  /**
   * Without an implementation it returns undefined and so refuses nothing; a test makes it throw
   * to refuse a place.
   */
  readonly requireInStructure = vi.fn<ShownPlaces['requireInStructure']>();
  readonly prepareTargetsForAutoNumbering = vi.fn<ShownPlaces['prepareTargetsForAutoNumbering']>(done);
  readonly applyAutoNumberingShelf = vi.fn<ShownPlaces['applyAutoNumberingShelf']>(async () => []);
  readonly finishShelf = vi.fn<ShownPlaces['finishShelf']>(async () => []);

  constructor(targets: FakeTargets) {
    // A change of address answers with the node at the address in the second argument and leaves
    // the shown nodes as they were.
    this.addresses = {
      changeTargetAddress: vi.fn<Addresses['changeTargetAddress']>(async (_, address) => targets.node(address)),
      suggestFreeTargetAddress: vi.fn<Addresses['suggestFreeTargetAddress']>(() => 1),
    };
    this.provisioning = {
      provisionFactoryTarget: vi.fn<Provisioning['provisionFactoryTarget']>(async (address) => targets.node(address)),
      provisionTarget: vi.fn<Provisioning['provisionTarget']>(done),
    };
  }
}

/**
 * Nothing is on offer at first, but updates are supported and may be installed, so a test need
 * only supply the release.
 */
class FakeOffers implements OfferedFirmware {
  error: unknown = undefined;
  runningCheck: Promise<void> | undefined = undefined;
  checkedAt: Instant | undefined = undefined;
  hubFirmwareReleases: readonly TargetFirmwareRelease[] = [];
  hubFirmwareUpdate: TargetFirmwareRelease | undefined = undefined;
  readonly checkFirmwareUpdates = vi.fn<OfferedFirmware['checkFirmwareUpdates']>(done);
  readonly targetFirmwareReleases = vi.fn<OfferedFirmware['targetFirmwareReleases']>(() => []);
  readonly targetFirmwareUpdate = vi.fn<OfferedFirmware['targetFirmwareUpdate']>(() => undefined);
  readonly supportsTargetOta = vi.fn<OfferedFirmware['supportsTargetOta']>(() => true);
  readonly canInstallFirmwareRelease = vi.fn<OfferedFirmware['canInstallFirmwareRelease']>(() => true);
}

class FakeFirmware implements ShownFirmware {
  readonly offers = new FakeOffers();
  release: ShownFirmware['release'] = undefined;
  transfer: ShownFirmware['transfer'] = undefined;
  readonly isUnconfirmed = vi.fn<ShownFirmware['isUnconfirmed']>(() => false);
  readonly installFirmwareRelease = vi.fn<ShownFirmware['installFirmwareRelease']>(async () => true);
  readonly updateTargetFirmware = vi.fn<ShownFirmware['updateTargetFirmware']>(done);
  readonly updateHubFirmware = vi.fn<ShownFirmware['updateHubFirmware']>(done);

  /**
   * Derived from what is shown, so a release or a transfer alone makes the hub count as occupied.
   */
  get isAtWork(): boolean {
    return this.release !== undefined || this.transfer !== undefined;
  }
}

/** Also knows what the test only shows to be at work. */
class FakeTraffic extends HubTraffic {
  private readonly shown: () => HubOccupation | undefined;

  constructor(shown: () => HubOccupation | undefined, changed: () => void) {
    super(() => false, changed);
    this.shown = shown;
  }

  /**
   * What the test shows wins; otherwise the occupation that HubTraffic itself tracks is reported.
   */
  override get occupant() {
    return this.shown() ?? super.occupant;
  }
}

/**
 * Starting and stopping leave the flags alone. They are not among the changes that show takes, so
 * set them directly and then call show with an empty object to notify.
 */
class FakeDemonstration implements ShownDemonstration {
  isRunning = false;
  isBusy = false;
  isStopping = false;
  isOutOfSight = false;
  statusText: string | undefined = undefined;
  error: unknown = undefined;
  supportsExhibition = true;
  supportsRandomRange = true;
  readonly startSequentialTargetDemo = vi.fn<ShownDemonstration['startSequentialTargetDemo']>(done);
  readonly stopSequentialTargetDemo = vi.fn<ShownDemonstration['stopSequentialTargetDemo']>(done);
}

/**
 * A target hub for the tests of screens: it shows what it is told to, and its operations are `vi.fn`s that succeed.
 * `hub.targets.commands.runTargetCommand.mockRejectedValueOnce(...)` has one fail.
 */
export class FakeTargetHub extends ChangeNotifier implements TargetHub {
  readonly pairingCompletedEvents = new Broadcast<BlePairingCompleted>();
  /**
   * The evidence is a real HitEvidence, new for each hub, so tests share no hits.
   */
  readonly journal = { clockUncertaintyUs: undefined, discardedCount: 0, evidence: new HitEvidence() };
  readonly maintenanceGate = new EquipmentMaintenanceGate();
  lastError: unknown = undefined;
  readonly externalBleBusy = vi.fn<TargetHub['externalBleBusy']>(() => false);
  readonly link = new FakeLink();
  readonly targets = new FakeTargets();
  /**
   * Must come after targets: field initialisers run in order, and the places answer from this same
   * object.
   */
  readonly places = new FakePlaces(this.targets);
  readonly firmware = new FakeFirmware();
  readonly demonstration = new FakeDemonstration();
  /**
   * Firmware work takes precedence over a demonstration when both are shown. The first function
   * reads the fields at each query, so it needs no update when they change.
   */
  readonly traffic: ShownTraffic = new FakeTraffic(
    () => (this.firmware.isAtWork ? 'transfer' : this.demonstration.isRunning ? 'demo' : undefined),
    () => this.notify(),
  );

  /**
   * Without an argument there is one default target; an empty list gives a hub without targets.
   */
  constructor(targets: readonly TargetNode[] = [targetNode()]) {
    super();
    this.showTargets(targets);
  }

  /**
   * Parts and fields left out keep their values, while a field given as undefined is copied, which
   * is how a session or a transfer is cleared.
   */
  show({ link, targets, firmware, offers }: Changes): void {
    Object.assign(this.link, link);
    Object.assign(this.targets, targets);
    Object.assign(this.firmware, firmware);
    Object.assign(this.firmware.offers, offers);
    this.notify();
  }

  /**
   * Replaces the whole set instead of merging. Of two targets with the same address, the later one
   * remains.
   */
  showTargets(targets: readonly TargetNode[]): void {
    this.show({ targets: { nodes: new Map(targets.map((target) => [target.identity.address, target])) } });
  }
}

/**
 * The same flags serve as session flags, as reported capabilities and as the basis of offers, so
 * leaving out a bit withdraws that function everywhere in the session. The default sets the lowest
 * 18 bits.
 */
export function hubSession(sessionFlags = 0x3ffff): ShownHubSession {
  return {
    sessionFlags,
    peripheral: { remoteId: bleId('C4:5B:BE:00:10:01'), rssi: -50 },
    info: {
      bridgeVersion: 1,
      protocolVersion: 1,
      protocolRevision: 10,
      buildNumber: 12,
      bootId: 7,
      capabilities: sessionFlags,
    },
    firmwareRevision: '2.1.26',
    offers: (capabilities) => hasCapabilities(sessionFlags, capabilities),
  };
}

interface FakeNode
  extends Partial<Omit<TargetNode, 'identity' | 'placement'>>,
    Partial<Omit<TargetIdentityFields, 'uid'>> {
  /**
   * Hexadecimal, turned into bytes by targetNode.
   */
  readonly uid?: string;
  /** Cabinet, shelf, position; null for a target without a place. */
  readonly place?: readonly [number, number, number] | null;
}

/** A target that can everything, online, raised and idle; by default number 1 at 1-1-1. */
export function targetNode(fields: FakeNode = {}): TargetNode {
  // The defaults follow the address: 26 gives a UID of 24 digits ending in 1a and the place
  // 1-1-26. An address outside 1 to 255 needs a place of its own or null, since TargetPlacement
  // refuses such a position.
  const { address = 1, uid = address.toString(16).padStart(24, '0'), place = [1, 1, address] } = fields;
  // The zeros only satisfy the destructuring; no placement is built from them.
  const [cabinet, shelf, position] = place ?? [0, 0, 0];
  // In the identity, address and uid follow the spread, so the UID's text is replaced by its
  // bytes. A status given as undefined stays so, while one left out becomes raised and idle.
  return {
    identity: new TargetIdentity({
      firmwareMajor: 1,
      firmwareMinor: 4,
      firmwarePatch: 0,
      revision: 1,
      capabilities: 0xffff,
      serialNumber: `KTT-${String(address).padStart(4, '0')}`,
      statusIndicationEnabled: true,
      ...fields,
      address,
      uid: bytesOfHex(uid),
    }),
    status: 'status' in fields ? fields.status : targetStatus(),
    placement: place ? new TargetPlacement({ cabinet, shelf, position }) : undefined,
    lighting: fields.lighting,
    online: fields.online ?? true,
    lastSeen: fields.lastSeen,
  };
}

/** Raised and idle. */
export function targetStatus(changes: Partial<TargetStatus> = {}): TargetStatus {
  // Decoding a payload of zeros gives the remaining fields a value; the caller's changes come last
  // and win over raised and opticalInput too.
  const blank = new Uint8Array(64);
  return { ...TargetStatus.fromStatusPayload(blank), raised: true, opticalInput: true, ...changes };
}
