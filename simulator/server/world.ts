import { randomBytes } from 'node:crypto';
import type {
  SimAuditEvent,
  SimDevice,
  SimGame,
  SimHandover,
  SimInvitation,
  SimLane,
  SimLetter,
  SimLocation,
  SimMaintenance,
  SimMember,
  SimOrganisation,
  SimOwnershipEvent,
  SimUser,
} from './records';
import { seedWorld } from './seed';
import type { Switches } from './switches';

/** What the server remembers of an answered change, so that its repeat has no second effect. */
export interface RememberedCall {
  readonly content: string;
  readonly answer: object;
}

export interface LoggedRequest {
  readonly at: string;
  readonly action: string;
  readonly method: string;
  readonly fields: unknown;
  readonly status: number | 'dropped';
  readonly code?: string;
}

/** Sign-in sessions by id; one that is missing was made before a restart and is taken as its token says. */
export interface SimSession {
  generation: number;
  renewedAt: number;
  ended: boolean;
}

class Tables {
  readonly users = new Map<string, SimUser>();
  readonly sessions = new Map<string, SimSession>();
  readonly organisations = new Map<string, SimOrganisation>();
  readonly locations = new Map<string, SimLocation>();
  readonly members = new Map<string, SimMember>();
  readonly invitations = new Map<string, SimInvitation>();
  readonly mail: SimLetter[] = [];

  readonly devices = new Map<string, SimDevice>();
  readonly handovers = new Map<string, SimHandover>();
  readonly ownershipEvents: SimOwnershipEvent[] = [];
  readonly maintenance = new Map<string, SimMaintenance>();
  /** In the order of their making, the oldest first. */
  readonly audit: SimAuditEvent[] = [];

  // Games, presets, statistics, targets, offline work.
  readonly games = new Map<string, SimGame>();
  readonly lanes = new Map<string, SimLane>();

  readonly remembered = new Map<string, RememberedCall>();
  readonly requests: LoggedRequest[] = [];
  /** Tokens made before these instants have ended (switch `session`). */
  accessTokensFrom = 0;
  refreshTokensFrom = 0;
  switches: Switches = {};
}

/** Everything one range server knows. Worlds are apart: a test resets and breaks its own. */
export class ServerWorld extends Tables {
  readonly name: string;

  constructor(name = 'dev') {
    super();
    this.name = name;
    seedWorld(this);
  }

  /** The server's clock, in milliseconds. */
  now(): number {
    return Date.now() + (this.switches.clock ?? 0);
  }

  /** Never repeats after a restart: the console keeps ids longer than this process lives. */
  newId(prefix: string): string {
    return `${prefix}_${randomBytes(9).toString('base64url')}`;
  }

  /** The seed anew; also drops switches, letters and the request log. */
  reset(): void {
    Object.assign(this, new Tables());
    seedWorld(this);
  }
}
