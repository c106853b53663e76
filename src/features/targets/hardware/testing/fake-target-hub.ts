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
import type { ShownHubSession, TargetHub, TargetOfTrial } from '../application/target-hub';
import {
  type TargetFirmwareRelease,
  type TargetHubConnectionPhase,
  TargetIdentity,
  type TargetIdentityFields,
  type TargetNode,
  TargetPlacement,
} from '../domain';

type Operation = {
  [K in keyof TargetHub]: TargetHub[K] extends (...args: never[]) => unknown ? K : never;
}[keyof TargetHub];

/** What the fake shows; change it with `show`. */
class ShownState extends ChangeNotifier {
  phase: TargetHubConnectionPhase = 'ready';
  session: ShownHubSession | undefined = hubSession();
  hubFleetInfo: HubFleetInfo | undefined = { bootId: 7, serialNumber: 'KTH-0001' };
  lastError: unknown = undefined;
  nodes: ReadonlyMap<number, TargetNode> = new Map();
  busyTargetAddress: number | undefined = undefined;
  unfinishedShelf: TargetPlacement | undefined = undefined;
  targetsWithTrialSettings: readonly TargetOfTrial[] = [];
}

interface Changes extends Partial<Omit<ShownState, keyof ChangeNotifier>> {
  readonly firmware?: Partial<Pick<FakeFirmware, 'release' | 'transfer'>>;
  readonly offers?: Partial<FakeOffers>;
}

class FakeOffers implements OfferedFirmware {
  error: unknown = undefined;
  runningCheck: Promise<void> | undefined = undefined;
  checkedAt: Instant | undefined = undefined;
  hubFirmwareReleases: readonly TargetFirmwareRelease[] = [];
  hubFirmwareUpdate: TargetFirmwareRelease | undefined = undefined;
  readonly checkFirmwareUpdates = vi.fn<OfferedFirmware['checkFirmwareUpdates']>(async () => undefined);
  readonly targetFirmwareReleases = vi.fn<OfferedFirmware['targetFirmwareReleases']>(() => []);
  readonly targetFirmwareUpdate = vi.fn<OfferedFirmware['targetFirmwareUpdate']>(() => undefined);
  readonly supportsTargetOta = vi.fn<OfferedFirmware['supportsTargetOta']>(() => true);
  readonly canInstallFirmwareRelease = vi.fn<OfferedFirmware['canInstallFirmwareRelease']>(() => true);
}

class FakeFirmware implements ShownFirmware {
  readonly offers = new FakeOffers();
  release: ShownFirmware['release'] = undefined;
  transfer: ShownFirmware['transfer'] = undefined;
  readonly installFirmwareRelease = vi.fn<ShownFirmware['installFirmwareRelease']>(async () => true);
  readonly updateTargetFirmware = vi.fn<ShownFirmware['updateTargetFirmware']>(async () => undefined);
  readonly updateHubFirmware = vi.fn<ShownFirmware['updateHubFirmware']>(async () => undefined);

  get isAtWork(): boolean {
    return this.release !== undefined || this.transfer !== undefined;
  }
}

class FakeDemonstration implements ShownDemonstration {
  isRunning = false;
  isBusy = false;
  isStopping = false;
  statusText: string | undefined = undefined;
  error: unknown = undefined;
  supportsExhibition = true;
  supportsRandomRange = true;
  readonly startSequentialTargetDemo = vi.fn<ShownDemonstration['startSequentialTargetDemo']>(async () => undefined);
  readonly stopSequentialTargetDemo = vi.fn<ShownDemonstration['stopSequentialTargetDemo']>(async () => undefined);
}

/**
 * A target hub for the tests of screens: it shows what it is told to, and its operations are `vi.fn`s that succeed.
 * `hub.runTargetCommand.mockRejectedValueOnce(...)` has one fail.
 */
export class FakeTargetHub extends ShownState implements TargetHub {
  readonly pairingCompletedEvents = new Broadcast<BlePairingCompleted>();
  readonly journal = { clockUncertaintyUs: undefined, discardedCount: 0, evidence: new HitEvidence() };
  readonly maintenanceGate = new EquipmentMaintenanceGate();

  readonly externalBleBusy = operation('externalBleBusy', () => false);
  readonly retryNow = operation('retryNow', async () => undefined);
  readonly refreshInventory = operation('refreshInventory', async () => undefined);
  readonly targetVerifiedForQuickCommands = operation('targetVerifiedForQuickCommands', (address) =>
    this.isOnline(address),
  );
  readonly runTargetCommand = operation('runTargetCommand', async () => undefined);
  readonly runTargetCycles = operation('runTargetCycles', async () => undefined);
  readonly setLighting = operation('setLighting', async () => undefined);
  readonly setTestLeds = operation('setTestLeds', async () => undefined);
  readonly setStatusIndicationEnabled = operation('setStatusIndicationEnabled', async () => undefined);
  readonly readTargetStatus = operation(
    'readTargetStatus',
    async (address) => this.node(address).status ?? targetStatus(),
  );
  readonly readTargetSensors = unscripted('readTargetSensors');
  readonly readTargetSettings = unscripted('readTargetSettings');
  readonly readTargetLifetimeStatistics = unscripted('readTargetLifetimeStatistics');
  readonly updateTargetConfiguration = unscripted('updateTargetConfiguration');
  readonly positionTargetMotorSetting = operation('positionTargetMotorSetting', async () => undefined);
  readonly jogTargetMotorSetting = operation('jogTargetMotorSetting', async () => undefined);
  readonly autoCalibrateTargetMotorSpeed = unscripted('autoCalibrateTargetMotorSpeed');
  readonly autoCalibrateTargetHall = unscripted('autoCalibrateTargetHall');
  readonly captureTargetHallCalibration = unscripted('captureTargetHallCalibration');
  readonly provisionFactoryTarget = operation('provisionFactoryTarget', async (address) => this.node(address));
  readonly provisionTarget = operation('provisionTarget', async () => undefined);
  readonly changeTargetAddress = operation('changeTargetAddress', async (_, address) => this.node(address));
  readonly suggestFreeTargetAddress = operation('suggestFreeTargetAddress', () => 1);
  readonly setPlacement = operation('setPlacement', async () => undefined);
  readonly prepareTargetsForAutoNumbering = operation('prepareTargetsForAutoNumbering', async () => undefined);
  readonly applyAutoNumberingShelf = operation('applyAutoNumberingShelf', async () => undefined);
  readonly finishShelf = operation('finishShelf', async () => undefined);
  readonly firmware = new FakeFirmware();
  readonly demonstration = new FakeDemonstration();

  constructor(targets: readonly TargetNode[] = [targetNode()]) {
    super();
    this.showTargets(targets);
  }

  get orderedTargets(): readonly TargetNode[] {
    return [...this.nodes.values()];
  }

  show({ firmware, offers, ...changes }: Changes): void {
    Object.assign(this.firmware, firmware);
    Object.assign(this.firmware.offers, offers);
    Object.assign(this, changes);
    this.notify();
  }

  showTargets(targets: readonly TargetNode[]): void {
    this.show({ nodes: new Map(targets.map((target) => [target.identity.address, target])) });
  }

  private isOnline(address: number): boolean {
    return this.nodes.get(address)?.online ?? false;
  }

  private node(address: number): TargetNode {
    return this.nodes.get(address) ?? targetNode({ address });
  }
}

function operation<K extends Operation>(_: K, result: TargetHub[K]) {
  return vi.fn<TargetHub[K]>(result);
}

/** Its result belongs to the test. */
function unscripted<K extends Operation>(name: K) {
  const missing = async () => {
    throw new Error(`The test gives no result for ${name}.`);
  };
  return vi.fn<TargetHub[K]>(missing as unknown as TargetHub[K]);
}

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
  readonly uid?: string;
  /** Cabinet, shelf, position; null for a target without a place. */
  readonly place?: readonly [number, number, number] | null;
}

/** A target that can everything, online, raised and idle; by default number 1 at 1-1-1. */
export function targetNode(fields: FakeNode = {}): TargetNode {
  const { address = 1, uid = address.toString(16).padStart(24, '0'), place = [1, 1, address] } = fields;
  const [cabinet, shelf, position] = place ?? [0, 0, 0];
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
  const blank = new Uint8Array(64);
  return { ...TargetStatus.fromStatusPayload(blank), raised: true, opticalInput: true, ...changes };
}
