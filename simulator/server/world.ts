import { randomBytes } from 'node:crypto';
import { type Weather, weathers } from '@/platform/sim/weather';
import type {
  SimCabinet,
  SimGame,
  SimGrantRevocation,
  SimImport,
  SimPlayer,
  SimPresetCatalogue,
  SimShot,
  SimTargetHit,
} from './games/game-records';
import type {
  SimAuditEvent,
  SimDevice,
  SimFormerMember,
  SimHandover,
  SimInvitation,
  SimLetter,
  SimLocation,
  SimMaintenance,
  SimMember,
  SimOrganisation,
  SimOwnershipEvent,
  SimPasswordReset,
  SimUser,
} from './records';
import { seedWorld } from './seed';
import type { Switches } from './switches';

/** What the server remembers of an answered change, so that its repeat has no second effect. */
interface RememberedCall {
  readonly content: string;
  readonly answer: object;
}

interface LoggedRequest {
  readonly at: string;
  readonly action: string;
  readonly method: string;
  readonly fields: unknown;
  readonly status: number | 'dropped';
  readonly code?: string;
}

class Tables {
  readonly users = new Map<string, SimUser>();
  readonly organisations = new Map<string, SimOrganisation>();
  readonly locations = new Map<string, SimLocation>();
  readonly members = new Map<string, SimMember>();
  readonly formerMembers: SimFormerMember[] = [];
  readonly invitations = new Map<string, SimInvitation>();
  /** By token; gone once used. */
  readonly passwordResets = new Map<string, SimPasswordReset>();
  readonly mail: SimLetter[] = [];

  readonly devices = new Map<string, SimDevice>();
  readonly handovers = new Map<string, SimHandover>();
  readonly ownershipEvents: SimOwnershipEvent[] = [];
  readonly maintenance = new Map<string, SimMaintenance>();
  /** In the order of their making, the oldest first. */
  readonly audit: SimAuditEvent[] = [];

  // Games, presets, statistics, targets, offline work.
  readonly games = new Map<string, SimGame>();
  readonly players = new Map<string, SimPlayer>();
  /** Every shot in the order of its arrival: the row id is the place from 1. */
  readonly shots: SimShot[] = [];
  readonly shotsByEvent = new Map<string, SimShot>();
  readonly shotsByIndex = new Map<string, SimShot>();
  readonly targetHits: SimTargetHit[] = [];
  /** Hits that name a shot which has not arrived yet, by its event. */
  readonly hitsBeforeShot = new Map<string, SimTargetHit>();
  /** By location; one without an entry has the presets that every new location begins with. */
  readonly presets = new Map<string, SimPresetCatalogue>();
  readonly cabinets = new Map<string, SimCabinet>();
  /** Content of every entry that a batch delivered, by organisation, action and client id. */
  readonly deliveredEntries = new Map<string, string>();
  readonly imports = new Map<string, SimImport>();
  readonly grantRevocations: SimGrantRevocation[] = [];
  /** Instants of the last offline grants, by user, location and installation. */
  readonly lastGrants = new Map<string, number>();
  /** Server ids of games and lanes that were played without the server, by their local ids. */
  readonly localIds = new Map<string, string>();

  readonly remembered = new Map<string, RememberedCall>();
  readonly requests: LoggedRequest[] = [];
  /** Sessions that somebody signed out of. Tokens are signed, so nothing is kept about the others. */
  readonly endedSessions = new Set<string>();
  /** Refresh tokens by id with the instant of their first use. */
  readonly spentRefreshTokens = new Map<string, number>();
  /** Tokens issued up to these instants have ended (switch `session`). */
  accessTokensFrom = 0;
  refreshTokensFrom = 0;
  switches: Switches = {};
}

/** Everything one range server knows. Worlds are apart: a test resets and breaks its own. */
export class ServerWorld extends Tables {
  readonly name: string;
  /** Unless a switch says otherwise. Most tests need exact times. */
  usualWeather: Weather = weathers.fair;

  constructor(name = 'dev') {
    super();
    this.name = name;
    seedWorld(this);
  }

  get weather(): Weather {
    const { weather } = this.switches;
    return weather ? weathers[weather] : this.usualWeather;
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
