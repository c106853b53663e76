/*
 * Holds the staff list of the chosen organization or location and sends changes of it to the
 * server. Rights are not stored: they are worked out at each call from the session's user and the
 * workspace, and a notice of the workspace makes the controller look at them again. `load`
 * replaces the whole list, while `change` puts the single record that the server returns into it.
 * Changes and invitations share one guard and exclude each other; a load may overlap with them,
 * and `FreshReads` then repeats the question.
 */
import { type JsonObject, RangeApiException, refusal } from '@/core/api';
import { ExclusiveGuard, type Work } from '@/core/async';
import { FormatError, StateError } from '@/core/errors';
import { ChangeNotifier, type Unsubscribe } from '@/core/state';
import { RangeAccessPolicy, type RangeRole, staffRolesOf } from '@/features/auth/domain';
import type { Clock } from '@/platform/ports';
import {
  type ChangedMember,
  type InvitationAction,
  type MemberAction,
  RangeMembersRepository,
  type StaffScope,
} from '../data/members-repository';
import { type RangeLocation, type RangeMember, staffRoleWord } from '../domain';
import { FreshReads } from './fresh-reads';
import type { RangeWorkspaceController, RangeWorkspaceSession } from './workspace-controller';

/**
 * Tells about the reading of the list. In 'error' the former list is still there, and a failed
 * change shows in `errorMessage` without altering the state.
 */
export type RangeMembersState = 'idle' | 'loading' | 'ready' | 'error';

interface RangeMembersInit {
  readonly session: RangeWorkspaceSession;
  readonly workspace: RangeWorkspaceController;
  readonly clock: Clock;
}

interface RangeMemberInvitation {
  /** The same for every attempt to send one invitation. */
  readonly clientRequestId: string;
  /**
   * Sent without surrounding spaces.
   */
  readonly email: string;
  /**
   * Blanks and duplicates are tolerated, but at least one real id must remain.
   */
  readonly locationIds: Iterable<string>;
  readonly role: RangeRole;
}

/** The staff of the present organisation or location, and what the signed-in user may change about it. */
export class RangeMembersController extends ChangeNotifier {
  private readonly session: RangeWorkspaceSession;
  private readonly workspace: RangeWorkspaceController;
  private readonly clock: Clock;
  private readonly server: RangeMembersRepository;
  /**
   * Counts the confirmed changes, so that a list requested before one of them is not taken for the
   * present one.
   */
  private readonly reads = new FreshReads();
  /**
   * The message is the default for a call that comes while another change runs; 409 is the status
   * that its error carries.
   */
  private readonly mutations = new ExclusiveGuard('Дождитесь завершения текущего изменения.', 409);
  private readonly leaveWorkspace: Unsubscribe;
  private list: readonly RangeMember[] = [];
  private presentState: RangeMembersState = 'idle';
  private lastError?: string;

  constructor({ session, workspace, clock }: RangeMembersInit) {
    super();
    this.session = session;
    this.workspace = workspace;
    this.clock = clock;
    this.server = new RangeMembersRepository(session);
    this.leaveWorkspace = workspace.listen(() => this.followRights());
  }

  /**
   * Unsubscribes first, so that a later notice of the workspace cannot reach a disposed
   * controller.
   */
  override dispose(): void {
    this.leaveWorkspace();
    super.dispose();
  }

  /** The workspace is read anew after the rights of the signed-in person. */
  private followRights(): void {
    // Somebody who still manages staff gets a plain notice, since the getters for rights may
    // answer differently now. Otherwise the rows are dropped at once, because the right to see
    // them is gone.
    if (this.canManage || this.list.length === 0) this.notify();
    else this.show('ready', []);
  }

  get state(): RangeMembersState {
    return this.presentState;
  }

  /**
   * Replaced as a whole and not edited in place, so a reference taken earlier keeps showing the
   * earlier list.
   */
  get members(): readonly RangeMember[] {
    return this.list;
  }

  /** The last failure, for the operator. */
  get errorMessage(): string | undefined {
    return this.lastError;
  }

  get isMutating(): boolean {
    return this.mutations.busy;
  }

  get currentLocationId(): string | undefined {
    return this.workspace.location?.id;
  }

  // --- Rights

  get isOwner(): boolean {
    return this.hasRole('owner');
  }

  /** Of the current location. */
  get isAdministrator(): boolean {
    return this.currentLocationId !== undefined && this.hasRole('administrator');
  }

  get canManage(): boolean {
    return this.isOwner || this.isAdministrator;
  }

  get availableInviteRoles(): readonly RangeRole[] {
    if (this.isOwner) return staffRolesOf.owner;
    return this.isAdministrator ? staffRolesOf.administrator : [];
  }

  /**
   * An owner may choose among all locations of the workspace, an administrator gets the current
   * one alone.
   */
  get availableInviteLocations(): readonly RangeLocation[] {
    const { location, locations } = this.workspace;
    if (this.isOwner) return locations;
    return location && this.isAdministrator ? [location] : [];
  }

  /**
   * Empty when the member's present role lies outside the set that the user may assign. An
   * administrator who may assign only 'operator' gets no choices for a technician, not even a
   * change to 'operator'.
   */
  availableRolesFor(member: RangeMember): readonly RangeRole[] {
    if (!member.canManage) return [];
    const roles: readonly RangeRole[] = this.isOwner ? staffRolesOf.owner : staffRolesOf.administrator;
    return roles.includes(member.role) ? roles : [];
  }

  availableLocationsFor(member: RangeMember): readonly RangeLocation[] {
    return member.canManage ? this.availableInviteLocations : [];
  }

  /**
   * False until both a user and an organization are there, so the rights getters can be read
   * before the workspace is ready.
   */
  private hasRole(role: RangeRole): boolean {
    const { user } = this.session;
    const { organization } = this.workspace;
    if (!user || !organization) return false;
    return new RangeAccessPolicy(user).hasRole(role, organization.id, this.currentLocationId);
  }

  // --- Operations

  /** Whatever the server refuses shows in `state` and `errorMessage`. Who manages no staff sees an empty list. */
  async load(): Promise<void> {
    if (!this.canManage) return this.show('ready', []);
    // Cleared before the notice, so that 'loading' is not shown beside the old message.
    this.lastError = undefined;
    this.show('loading');
    try {
      // If a change is confirmed while the question is out, the count goes from 0 to 1, the answer
      // is dropped and the question is put again. `scope` is read inside the function, so a repeat
      // uses the workspace as it is then.
      this.show('ready', await this.reads.read(() => this.server.members(this.scope)));
    } catch (error) {
      // Only an unreadable answer and a refusal of the API have a text for the operator; other
      // errors go on to the caller.
      const isGarbled = error instanceof FormatError;
      if (!isGarbled && !(error instanceof RangeApiException)) throw error;
      this.lastError = isGarbled ? 'Сервер вернул некорректный список сотрудников.' : error.message;
      this.show('error');
    }
  }

  /** True: the letter was sent. The list does not have the invitation yet: load it. */
  async invite({ clientRequestId, email, locationIds, role }: RangeMemberInvitation): Promise<boolean> {
    // The role, the guard and the locations are checked before `mutate`, so a refusal here reaches
    // the caller alone and leaves `errorMessage` as it was.
    if (!this.availableInviteRoles.includes(role)) throw forbidden('Эту роль нельзя назначить с вашими правами.');
    this.mutations.requireFree('Дождитесь завершения текущей операции.');
    const locations = this.invitedTo(locationIds);
    // One location goes out both as `location_id` and in `location_ids`, several only in
    // `location_ids`. A blank request id is replaced by one made from the clock, which differs
    // between attempts, so a caller that wants to repeat the same invitation has to supply its
    // own.
    return this.mutate(() =>
      this.server.invite({
        organization_id: this.organizationId,
        ...(locations.length === 1 && { location_id: locations[0] }),
        location_ids: locations,
        client_request_id: clientRequestId.trim() || `member-invite-${this.clock.wallUs()}`,
        email: email.trim(),
        role: staffRoleWord(role),
      }),
    );
  }

  /** Tells whether the letter was sent, when the server says so. */
  async resendInvitation(invitation: RangeMember): Promise<boolean | undefined> {
    // Made from the clock, so a later resend counts as a new request.
    const client_request_id = `invite-resend-${this.clock.wallUs()}`;
    return (await this.change('invite.resend', invitation, { client_request_id })).emailSent;
  }

  async revokeInvitation(invitation: RangeMember): Promise<void> {
    await this.change('invite.revoke', invitation);
  }

  async updateMember(member: RangeMember, change: { role: RangeRole; locationId?: string }): Promise<void> {
    // JSON drops an undefined property but keeps null, so a missing location is stated explicitly
    // in the request.
    const { role, locationId = null } = change;
    await this.change('member.update', member, { role: staffRoleWord(role), location_id: locationId });
  }

  async suspend(member: RangeMember): Promise<void> {
    await this.change('member.suspend', member);
  }

  async restore(member: RangeMember): Promise<void> {
    await this.change('member.restore', member);
  }

  async revoke(member: RangeMember): Promise<void> {
    await this.change('member.revoke', member);
  }

  /**
   * The path of every change to an existing row. The guard and the rights are checked first; the
   * list is updated inside the guarded work, so the notice at its end already shows the new
   * record.
   */
  private async change(
    action: MemberAction | InvitationAction,
    member: RangeMember,
    more?: JsonObject,
  ): Promise<ChangedMember> {
    this.mutations.requireFree();
    if (!member.canManage) throw forbidden('Недостаточно прав для этого изменения.');
    return this.mutate(async () => {
      // Turned into an API error so that `mutate` records its message and callers meet one kind of
      // refusal.
      const changed = await this.server.change(action, this.scope, member, more).catch((error) => {
        throw error instanceof FormatError ? invalidResponse() : error;
      });
      // Counted only once the server has confirmed. Without this, a list requested earlier could
      // bring the old row back.
      this.reads.changed();
      this.list = replaced(this.list, member.id, changed.member);
      // Replaces 'loading' and 'error' too. A load that is still running goes on and sets its own
      // outcome later.
      this.presentState = 'ready';
      return changed;
    });
  }

  /**
   * Runs the work under the guard and keeps the message of an API refusal for the screen. The
   * error is thrown on in either case, so the caller learns of it as well.
   */
  private mutate<T>(work: Work<T>): Promise<T> {
    const changed = () => {
      // While the guard is busy, the message of an earlier failure is cleared; once it is free,
      // the message that this run has just recorded must stay.
      if (this.isMutating) this.lastError = undefined;
      this.notify();
    };
    return this.mutations.run(async () => {
      try {
        return await work();
      } catch (error) {
        if (error instanceof RangeApiException) this.lastError = error.message;
        throw error;
      }
    }, changed);
  }

  /** The chosen locations in the order of the workspace, each once. */
  private invitedTo(locationIds: Iterable<string>): readonly string[] {
    const wanted = new Set([...locationIds].map((id) => id.trim()).filter(Boolean));
    if (wanted.size === 0) {
      const message = 'Для сотрудника выберите хотя бы одну точку.';
      throw refusal('location_required', message, 422);
    }
    // Filtering the available locations gives their order and drops foreign ids, so a shorter
    // result means that something unavailable was asked for. An administrator of `loc_arena` who
    // names `loc_north` gets 0 found for 1 wanted.
    const found = this.availableInviteLocations.map(({ id }) => id).filter((id) => wanted.has(id));
    if (found.length < wanted.size) throw forbidden('Одна из выбранных точек недоступна для приглашения.');
    if (!this.isOwner && found.length !== 1) throw forbidden('Администратор приглашает только в текущую точку.');
    return found;
  }

  private get organizationId(): string {
    return chosen(this.workspace.organization).id;
  }

  /** The organisation for its owner, the current location for everybody else. */
  private get scope(): StaffScope {
    const organization_id = this.organizationId;
    return this.isOwner ? { organization_id } : { organization_id, location_id: chosen(this.workspace.location).id };
  }

  /**
   * Sets state and list together before the notice, so listeners never see one without the other.
   * Leaving out `members` keeps the present list.
   */
  private show(state: RangeMembersState, members = this.list): void {
    this.presentState = state;
    this.list = Object.freeze(members);
    this.notify();
  }
}

/**
 * A missing choice is a broken precondition of the call, so it becomes a `StateError`, which
 * neither `load` nor `mutate` puts into `errorMessage`.
 */
function chosen<T>(choice: T | undefined): T {
  if (choice === undefined) throw new StateError('Select a workspace first.');
  return choice;
}

/** The changed record in the place of the old one; a row that was not there comes last. */
function replaced(members: readonly RangeMember[], id: string, changed: RangeMember): readonly RangeMember[] {
  // Looked up by the id that the change was asked for, whatever id the answer carries.
  const isKnown = members.some((member) => member.id === id);
  return Object.freeze(
    isKnown ? members.map((member) => (member.id === id ? changed : member)) : [...members, changed],
  );
}

function forbidden(message: string): RangeApiException {
  return refusal('forbidden', message, 403);
}

/**
 * The code and the status 502 are set here; the server did answer, but not in a form that could be
 * read.
 */
function invalidResponse(): RangeApiException {
  const message = 'Сервер вернул некорректный результат изменения.';
  return refusal('invalid_response', message, 502);
}
