/*
 * Ties the workspace, the boards, the current location and the server contact together for one
 * signed-in person. A change in the workspace leads through followWorkspace to a chosen place, and
 * CurrentLocation then calls back to open, begin or leave it. Stores and boards are opened once
 * and outlive a change of location, while a LocationRuntime belongs to one place. Leaving, signing
 * out and deleting the account first ask whether anything forbids it, and stop or erase after
 * that. Once end has been called, later workspace changes are ignored.
 */
import { StateError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import type { RangeAppUpdateController } from '@/core/update/app-update-controller';
import { EquipmentUse } from '@/features/devices/application/equipment-use';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { closedTexts, LocationClosed } from '@/features/offline/application/location-closed';
import { requireOpenable } from '@/features/offline/application/location-readiness';
import type { RangeOfflineCoordinator } from '@/features/offline/application/offline-coordinator';
import type { WaitingGames } from '@/features/offline/application/waiting-games';
import { RangeOfflineScope } from '@/features/offline/domain';
import type { StopReason } from '@/features/range/application/game/game-orchestrator';
import {
  hasGames,
  needsSafetyStop,
  requireNobodyPlays,
  requireNoGames,
  stopForLocationChange,
  stopForLogout,
  stopSafely,
} from '@/features/range/application/safe-stop';
import { runtimeKey } from '@/features/range/domain';
import type { RangeShotSoundController } from '@/features/settings/application/shot-sound-controller';
import { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import type { RangeLocation } from '@/features/workspace/domain';
import { CurrentLocation, type Place } from '../location/current-location';
import { LocationRuntime } from '../location/location-runtime';
import { openLocation } from '../location/open-location';
import type { RunScope } from '../run-scope';
import { ServerContact } from './server-contact';
import { createFleet } from './user-parts';

/** Everything that lives as long as one person is signed in. */
export class UserRuntime extends ChangeNotifier {
  readonly userId: string;
  readonly workspace: RangeWorkspaceController;
  readonly fleet: MultiKeloFleetController;
  readonly equipmentUse: EquipmentUse;
  readonly location: CurrentLocation<LocationRuntime>;
  readonly shotSound: RangeShotSoundController;
  readonly updates: RangeAppUpdateController;
  private readonly run: RunScope;
  private readonly server: ServerContact;
  /**
   * Set when the opening of a location begins and not cleared on leaving, so it names the location
   * tried last, even if that one failed to open.
   */
  private offlineScope: RangeOfflineScope | undefined;
  /**
   * Written when an opening fails without having been aborted; wayBack turns it into a location to
   * offer.
   */
  private openable: RangeOfflineScope | undefined;
  /**
   * Keeps the fleet from being started twice, and from being resumed before it was started.
   */
  private hasBegun = false;
  private hasEnded = false;
  private loggingOut = false;

  constructor(run: RunScope, userId: string) {
    super();
    const { platform, session } = run;
    this.run = run;
    this.userId = userId;
    this.shotSound = run.shotSound;
    this.updates = run.updateOffers.updates;
    this.workspace = new RangeWorkspaceController({ session, openPreferences: platform.openPreferences });
    this.fleet = createFleet(run);
    this.equipmentUse = new EquipmentUse(platform.lifecycle);
    const followUse = () => this.fleet.serve(this.equipmentUse.isWanted);
    // Called once by hand, so that the fleet has the present value before the first change is
    // reported.
    followUse();
    this.equipmentUse.listen(followUse);
    this.location = new CurrentLocation<LocationRuntime>(
      {
        open: (place, signal) => this.openLocation(place, signal),
        begin: (location) => this.beginLocation(location),
        leave: (location, reason) => this.leaveLocation(location, reason),
      },
      platform.clock,
    );
    this.server = new ServerContact({
      run,
      workspace: this.workspace,
      location: this.location,
      scope: () => this.requireOfflineScope(),
      hasEnded: () => this.hasEnded,
      refreshed: () => this.resumeBinding(),
    });
    this.workspace.locationChangeGuard = async (next) => {
      const offline = this.server.offline.current;
      // Asked before leaveForAnother, so that a location that cannot be opened refuses the change
      // while the present games still run.
      if (next && offline) await requireOpenable(session, offline, new RangeOfflineScope(next));
      await this.leaveForAnother();
    };
  }

  get waitingGames(): WaitingGames {
    return this.server.waitingGames;
  }

  /** The person signs out: everything is being stopped for that. */
  get isLoggingOut(): boolean {
    return this.loggingOut;
  }

  start(): void {
    this.location.listen(() => this.notify());
    const { updateOffers } = this.run;
    updateOffers.askWhen(
      () => this.hasTimeForQuestions,
      () => this.server.handOver(),
    );
    // Each notification of this object makes the update offers look again at whether there is time
    // for a question.
    this.listen(updateOffers.consider);
    this.workspace.listen(() => this.followWorkspace());
    // Every location needs it, whichever it will be.
    unawaited(this.server.offline.open(), 'open the offline games');
    unawaited(this.workspace.initialize(), 'load the workspace');
  }

  /** Looks for the server. When it is there, it gets everything that waits, and the console is refreshed. */
  reconnect(): Promise<void> {
    return this.server.reconnect();
  }

  /** The console comes back to the foreground. */
  async resume(): Promise<void> {
    if (this.hasBegun) await this.fleet.resume();
    this.location.runtime?.targets.resume();
    await this.reconnect();
  }

  /** Stops whatever may be armed, then everything else. Fails when a database cannot be closed. */
  async end(reason: StopReason): Promise<void> {
    // Set before the first await, so that a workspace change arriving during the stop cannot open
    // a location again.
    this.hasEnded = true;
    await this.location.goTo(undefined, reason);
    // Closing starts after the location was left, so the stores are still open while its games are
    // being stopped. It is awaited after the disposals, so a database that fails to close does not
    // keep the parts alive.
    const closed = this.server.close();
    for (const part of [this.location, this.workspace, this.fleet, this.equipmentUse]) part.dispose();
    await closed;
    this.dispose();
  }

  private get hasTimeForQuestions(): boolean {
    const { state } = this.workspace;
    if (this.hasEnded || state === 'idle' || state === 'loading') return false;
    const { place, gate, runtime } = this.location;
    // Without a place, or with a gate in front of it, no game is in the way. A place that has
    // neither gate nor runtime is still being opened and gives false below.
    if (!place || gate) return true;
    return runtime !== undefined && !hasGames(runtime);
  }

  // --- Location

  /** In place of a closed location: the last one that could be opened. */
  get wayBack(): RangeLocation | undefined {
    // Gives undefined when no opening has failed yet, and also when the person no longer has that
    // location in the list.
    return this.workspace.locations.find(({ id }) => id === this.openable?.locationId);
  }

  private get equipment() {
    return { fleet: this.fleet, location: this.location.runtime };
  }

  private followWorkspace(): void {
    if (this.hasEnded) return;
    const place = this.chosenPlace();
    // A gun may be live wherever that is.
    if (place || this.workspace.state === 'error') this.begin();
    else if (needsPlace(this.workspace)) {
      // Whoever has lost every place may still have games for the server.
      unawaited(this.server.outbox.open(), 'open the queue towards the server');
    }
    // Runs without a place too: whoever loses access to the location leaves it with this reason.
    unawaited(this.location.goTo(place, 'scope_access_lost'), 'change the location');
    this.resumeBinding();
    this.notify();
  }

  private chosenPlace(): Place | undefined {
    const { organization, location } = this.workspace;
    if (!organization || !location) return undefined;
    return {
      key: runtimeKey(this.userId, organization.id, location.id),
      accountId: this.userId,
      organizationId: organization.id,
      locationId: location.id,
    };
  }

  /** Boards are looked for as soon as it is known where the person works. */
  private begin(): void {
    // Stands before the check on purpose: an opening that is under way or done is shared, and one
    // that failed is tried again with the next workspace change.
    unawaited(this.server.outbox.open(), 'open the queue towards the server');
    if (this.hasBegun) return;
    this.hasBegun = true;
    // Listens before the fleet starts, so that a pairing completed during the start is not missed.
    this.fleet.pairingCompletedEvents.listen(this.run.pairingNotices.add);
    unawaited(this.fleet.start(), 'start the boards');
  }

  private async openLocation(place: Place, signal: AbortSignal): Promise<LocationRuntime> {
    // Must be set before anything is awaited, because the offline store and the server contact ask
    // for the scope through requireOfflineScope.
    this.offlineScope = new RangeOfflineScope(place);
    const offline = await this.server.offline.open();
    // The person may have moved on while the store was opening; without this check the old place
    // would be opened further.
    signal.throwIfAborted();
    if (!offline) throw new LocationClosed(closedTexts.noStorage);
    try {
      // The await matters: without it a rejected opening would pass by the catch below, and
      // openable would not be set.
      return await this.openWith(offline, place, signal);
    } catch (error) {
      // An aborted opening says nothing about the location, so the former way back stays. If the
      // lookup itself fails there is none, and the first error is still the one thrown.
      if (!signal.aborted) this.openable = await offline.lastPrepared(this.offlineScope).catch(() => undefined);
      throw error;
    }
  }

  private async openWith(
    offline: RangeOfflineCoordinator,
    place: Place,
    signal: AbortSignal,
  ): Promise<LocationRuntime> {
    const { run, workspace, fleet, equipmentUse } = this;
    const opened = await openLocation({ run, place, offline, signal });
    // The outbox may still be opening and is then undefined here; ServerContact attaches it to the
    // current runtime when it arrives.
    return new LocationRuntime({
      ...opened,
      run,
      place,
      workspace,
      fleet,
      equipmentUse,
      offline,
      outbox: this.server.outbox.current,
      reconnect: () => this.reconnect(),
      refreshAfterChange: () => this.server.refreshAfterChange(),
    });
  }

  private beginLocation(location: LocationRuntime): void {
    // Games that begin or end change hasTimeForQuestions, so the update offers are considered
    // anew.
    location.laneGames.listen(this.run.updateOffers.consider);
    unawaited(location.start(), 'begin the work of a location');
    unawaited(this.reconnect(), 'synchronize with the server');
    unawaited(this.waitingGames.lookForLeft(), 'look for games that others have left');
  }

  private async leaveLocation(location: LocationRuntime | undefined, reason: StopReason): Promise<void> {
    const equipment = { fleet: this.fleet, location };
    // Checked without a location too, since the fleet can hold boards when none was opened. A stop
    // that fails is logged and does not hold up the leaving.
    if (needsSafetyStop(equipment)) {
      await stopSafely(equipment, reason).catch((error) => logFailure('fully stop the games of a location', error));
    }
    location?.targets.leaving.left();
    await this.fleet.abandonArmedBoards();
    await location?.dispose();
  }

  /** Refused while something here must not be left. */
  private async leaveForAnother(): Promise<void> {
    const { equipment } = this;
    const leaving = this.location.runtime?.targets.leaving;
    // All three refusals come before the stop, so a refused change leaves the games as they were.
    leaving?.requireFreeHub();
    await requireNobodyPlays(equipment);
    await leaving?.requireLeave();
    await stopForLocationChange(equipment);
  }

  /** A location that the person wanted to leave and did not goes on. */
  private resumeBinding(): void {
    if (!this.loggingOut && !this.workspace.isChangingLocation) this.location.runtime?.autoBinder.resume();
  }

  private requireOfflineScope(): RangeOfflineScope {
    if (!this.offlineScope) throw new StateError('Offline location scope is unavailable.');
    return this.offlineScope;
  }

  // --- Signing out

  /** Refused, with the operator's reason, while a board cannot be blocked. */
  async logout(): Promise<void> {
    // A second call returns at once and does not wait for the sign-out that is already running.
    if (this.loggingOut) return;
    this.loggingOut = true;
    this.notify();
    // Kept for the finally block, so that the lanes resumed there are those halted here, whatever
    // the current location is by then.
    const location = this.location.runtime;
    try {
      await location?.targets.leaving.requireLeave();
      await stopForLogout(this.equipment);
      // What does not reach the server now waits on this tablet until the same person signs in here again.
      if (await this.server.isServerThere()) {
        // Neither an error nor a hand-over that runs out of time stops the sign-out, unlike in
        // deleteAccount, where undelivered games refuse it.
        await this.server.handOver().catch((error) => logFailure('hand over before a sign-out', error));
      }
      // Comes before the session ends, and is skipped when no location was ever tried.
      if (this.offlineScope) await this.server.offline.current?.deactivateBootstrapOnLogout(this.offlineScope);
      await this.run.session.logout();
    } finally {
      // Must be reset before resumeBinding, which does nothing while it is set.
      this.loggingOut = false;
      if (!this.hasEnded) resumeLanes(location);
      if (!this.hasEnded) this.resumeBinding();
      this.notify();
    }
  }

  /** Whatever this tablet still keeps for the person is erased with the account: the server must have it before. */
  async deleteAccount(password: string): Promise<void> {
    requireNoGames(this.equipment);
    await this.location.runtime?.targets.leaving.requireLeave();
    // Comes last of the checks and right before the erasing; it throws a conflict when games or
    // shots still wait here.
    await this.server.requireHandedOver();
    await this.run.session.deleteAccount(password);
  }
}

/** A refused sign-out has halted the lanes. They stay so while anything still runs there. */
function resumeLanes(location: LocationRuntime | undefined): void {
  try {
    location?.laneGames.resumeCommands();
  } catch (error) {
    // Logged and not thrown, because an error leaving the finally block of logout would replace
    // the reason for the refusal.
    logFailure('resume the lanes', error);
  }
}

function needsPlace({ state }: RangeWorkspaceController): boolean {
  return state === 'needsOrganization' || state === 'needsLocation';
}
