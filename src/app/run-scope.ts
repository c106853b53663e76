import type { SerialQueue } from '@/core/async';
import type { PairingNotices } from '@/core/bluetooth/pairing-notices';
import type { RunningClock } from '@/core/time/running-clock';
import type { UpdateOffers } from '@/core/update/update-offers';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import type { EquipmentMaintenanceGate } from '@/features/devices/application/equipment-maintenance-gate';
import type { BoardClocks } from '@/features/devices/application/fleet/shots/board-clock';
import type { ArmedBoards } from '@/features/devices/data/armed-boards';
import type { RangeActiveGameStores, RangeShotCheckpointStore } from '@/features/range/domain';
import type { RangeShotSoundController } from '@/features/settings/application/shot-sound-controller';
import type { LeavingNotice } from '@/features/targets/application/left-targets';
import type { Platform } from '@/platform/ports';

/** What lives for the whole run of the console, whoever is signed in. */
export interface RunScope {
  readonly platform: Platform;
  readonly session: RangeSessionController;
  /** Shots of boards and falls of targets are compared by it. */
  readonly runningClock: RunningClock;
  readonly boardClocks: BoardClocks;
  readonly activeGameStore: RangeActiveGameStores;
  readonly shotCheckpointStore: RangeShotCheckpointStore;
  readonly armedBoards: ArmedBoards;
  readonly maintenanceGate: EquipmentMaintenanceGate;
  readonly pairingNotices: PairingNotices;
  readonly leavingNotice: LeavingNotice;
  /** Boards and target hub ask the person to pair them one after another. */
  readonly pairingQuestions: SerialQueue;
  readonly shotSound: RangeShotSoundController;
  readonly updateOffers: UpdateOffers;
}
