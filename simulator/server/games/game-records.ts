/** The rows of games, presets, targets and offline work. Instants are milliseconds of the server's clock. */

export type GameStatus = 'created' | 'running' | 'paused' | 'finished' | 'cancelled';
export type FinishRule = 'first_limit' | 'both_limits' | 'manual';
export type Json = Readonly<Record<string, unknown>>;

export interface Limits {
  readonly shotLimit?: number;
  readonly timeLimitMs?: number;
}

export interface Price {
  readonly amountMinor: number;
  readonly currency: string;
}

export interface SimGameMode extends Limits {
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  readonly finishRule: FinishRule;
  readonly countdownMs: number;
  readonly price: Price;
}

export interface SimPlayer {
  readonly id: string;
  readonly organizationId: string;
  readonly displayName: string;
  readonly externalReference?: string;
  readonly notes?: string;
}

export interface SimGame extends Limits {
  readonly id: string;
  readonly organizationId: string;
  readonly locationId: string;
  readonly clientRequestId: string;
  readonly title?: string;
  readonly gameModeId?: string;
  readonly finishRule: FinishRule;
  readonly countdownMs: number;
  readonly price?: Price;
  readonly createdAt: number;
  readonly createdBy?: string;
  status: GameStatus;
  startedAt?: number;
  startedBy?: string;
  pausedAt?: number;
  pauseAccumulatedMs: number;
  endedAt?: number;
  endedBy?: string;
  endReason?: string;
  readonly lanes: readonly SimLane[];
  readonly adjustments: SimAdjustment[];
}

/** A lane's limits are the resolved ones: corrections add to them. */
export interface SimLane extends Limits {
  readonly id: string;
  readonly laneNumber: number;
  readonly deviceId: string;
  readonly serialNumber: string;
  readonly deviceName: string;
  readonly playerId?: string;
  readonly playerName?: string;
  readonly playerLabel?: string;
  shotsCount: number;
  hitsCount: number;
  scoreTotal: number;
}

/** Shots, time or both that an operator added to a lane. */
export interface SimAdjustment {
  /** The client's event id. */
  readonly id: string;
  readonly laneId: string;
  readonly deviceId: string;
  readonly shotsAmount: number;
  readonly timeAmountMs: number;
  readonly remainingShotsBefore?: number;
  readonly remainingShotsAfter?: number;
  readonly remainingTimeBeforeMs?: number;
  readonly remainingTimeAfterMs?: number;
  readonly reason: string;
  readonly occurredAt: number;
  readonly acceptedAt: number;
  readonly actorId?: string;
}

export interface SimShot {
  /** Its place in the table of all shots, from 1. */
  readonly id: number;
  readonly gameId: string;
  readonly laneId: string;
  readonly shotAt: number;
  /** As the console sent it, with the server's lane id. */
  readonly event: Json;
  hit?: boolean;
  score?: number;
  targetZone?: string;
  targetId?: string;
}

export interface SimTargetHit {
  readonly organizationId: string;
  readonly locationId: string;
  readonly targetId: string;
  readonly shotClientEventId?: string;
  readonly eventAt: number;
  readonly targetZone?: string;
  readonly score?: number;
}

// --- Presets ------------------------------------------------------------------------------------

export interface SimPreset {
  readonly id: string;
  readonly name: string;
  readonly shots?: number;
  readonly timeSeconds?: number;
  readonly price: Price;
  readonly semiAutomaticOnly: boolean;
  readonly isDuel: boolean;
}

export interface SimPresetCatalogue {
  readonly version: number;
  readonly defaultId: string;
  readonly presets: readonly SimPreset[];
}

// --- Target structure ---------------------------------------------------------------------------

export interface SimCabinet {
  readonly id: string;
  readonly locationId: string;
  readonly number: number;
  hubSerial?: string;
  readonly shelves: readonly SimShelf[];
}

export interface SimShelf {
  readonly id: string;
  readonly number: number;
  readonly targets: readonly SimTarget[];
}

export interface SimTarget {
  readonly id: string;
  readonly number: number;
  mechanicalState: 'raised' | 'lowered' | 'unknown';
  /** Instant of the event that set the state: events may arrive out of order. */
  stateAt?: number;
  hardwareUid?: string;
  busAddress?: number;
  lightOn: boolean;
  background: string;
  sensorEnabled: boolean;
  lastHitAt?: number;
  lastSeenAt?: number;
}

// --- Offline work -------------------------------------------------------------------------------

export interface SimImport {
  readonly content: string;
  readonly gameId: string;
}

/** Offline access that was taken from a user: games created later are refused ("cutoff"), or all of them ("hard"). */
export interface SimGrantRevocation {
  readonly userId: string;
  readonly organizationId: string;
  readonly mode: 'cutoff' | 'hard';
  readonly at: number;
}
