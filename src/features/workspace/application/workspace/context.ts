import type { RangeServerCalls } from '@/core/api';
import { Epoch } from '@/core/async';
import { authenticationRequired, sessionSuperseded } from '@/features/auth/application/session-errors';
import type { RangeSessionState, RangeUser } from '@/features/auth/domain';
import type { OpenPreferences } from '@/platform/ports';
import { RangeWorkspaceRepository } from '../../data/workspace-repository';
import { RangeWorkspaceStore } from '../../data/workspace-store';
import type { RangeLocation, RangeOrganization } from '../../domain';
import { FreshReads } from '../fresh-reads';

/**
 * - `loading`: the server is being asked.
 * - `needsOrganization`, `needsLocation`: a person must choose or create one.
 * - `offline`: the choice is known from an earlier time, the server has not confirmed it.
 * - `error`: the lists could not be read; the error message says why.
 */
export type RangeWorkspaceState =
  'idle' | 'loading' | 'needsOrganization' | 'needsLocation' | 'ready' | 'offline' | 'error';

/** What the workspace needs of the signed-in session. */
export interface RangeWorkspaceSession extends RangeServerCalls {
  readonly state: RangeSessionState;
  readonly user: RangeUser | undefined;
  revalidate(): Promise<boolean>;
}

export interface RangeWorkspaceInit {
  readonly session: RangeWorkspaceSession;
  readonly openPreferences: OpenPreferences;
}

/** Gets the location that is to be next, if it is known yet. */
export type LocationChangeGuard = (next?: {
  readonly organizationId: string;
  readonly locationId: string;
}) => Promise<void>;

/** Work for one person. It must change nothing more once `isLive` says no. */
export interface WorkspaceTurn {
  readonly store: RangeWorkspaceStore;
  readonly isLive: () => boolean;
}

/** What the procedures of the workspace share. */
export class WorkspaceContext {
  readonly session: RangeWorkspaceSession;
  readonly server: RangeWorkspaceRepository;
  readonly reads = new FreshReads();
  readonly notify: () => void;

  state: RangeWorkspaceState = 'idle';
  organizations: readonly RangeOrganization[] = [];
  locations: readonly RangeLocation[] = [];
  organization?: RangeOrganization;
  location?: RangeLocation;
  errorMessage?: string;
  isChangingLocation = false;
  updatingLocationId?: string;
  /** A new location whose answer was lost, with the locations that were there before. */
  unansweredCreation?: { readonly organizationId: string; readonly knownIds: ReadonlySet<string> };
  /** Must agree before the current location is left. */
  locationChangeGuard?: LocationChangeGuard;

  private readonly openPreferences: OpenPreferences;
  private readonly lives = new Epoch();
  private lastLoad = 0;
  private answeredLoad = 0;

  constructor({ session, openPreferences }: RangeWorkspaceInit, notify: () => void) {
    this.session = session;
    this.server = new RangeWorkspaceRepository(session);
    this.openPreferences = openPreferences;
    this.notify = notify;
  }

  get user(): RangeUser | undefined {
    const { state, user } = this.session;
    return state === 'signedIn' || state === 'signedInOffline' ? user : undefined;
  }

  /** The console can work: it knows where. */
  get isChosen(): boolean {
    return this.organization !== undefined && this.location !== undefined;
  }

  /** Begins work for the person who is signed in now. */
  begin(): WorkspaceTurn {
    const userId = this.user?.id;
    if (userId === undefined) throw authenticationRequired();
    const life = this.lives.mark();
    return {
      store: new RangeWorkspaceStore(this.openPreferences, userId),
      isLive: () => life.live && this.user?.id === userId,
    };
  }

  /** A load is also over when a later one has been answered before it. */
  beginLoad(): WorkspaceTurn & { readonly answered: () => void } {
    const turn = this.begin();
    this.lastLoad += 1;
    const load = this.lastLoad;
    return {
      store: turn.store,
      isLive: () => turn.isLive() && load >= this.answeredLoad,
      answered: () => {
        this.answeredLoad = load;
      },
    };
  }

  requireLive(turn: WorkspaceTurn): void {
    if (!turn.isLive()) throw sessionSuperseded();
  }

  /** Nothing that runs now has an effect any more. */
  end(): void {
    this.lives.next();
  }

  reset(): void {
    this.end();
    this.enter(undefined);
    this.organizations = [];
    this.isChangingLocation = false;
    this.updatingLocationId = undefined;
    this.unansweredCreation = undefined;
    this.show('idle');
  }

  /** Another organisation brings other locations; the same one may come back with newer details. */
  enter(organization: RangeOrganization | undefined): void {
    if (organization?.id !== this.organization?.id) {
      this.location = undefined;
      this.locations = [];
    }
    this.organization = organization;
  }

  show(state: RangeWorkspaceState, errorMessage?: string): void {
    this.state = state;
    this.errorMessage = errorMessage;
    this.notify();
  }
}
