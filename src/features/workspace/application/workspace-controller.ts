import { ChangeNotifier } from '@/core/state';
import type { RangeLocation, RangeOrganization } from '../domain';
import {
  type LocationChangeGuard,
  type RangeWorkspaceInit,
  type RangeWorkspaceSession,
  type RangeWorkspaceState,
  WorkspaceContext,
} from './workspace/context';
import {
  createLocation,
  createLocationWithoutSelecting,
  createOrganization,
  type NewLocation,
  type NewOrganization,
} from './workspace/creation';
import { loadWorkspace } from './workspace/load';
import { type RangeLocationUpdate, reloadLocation, updateLocation } from './workspace/location-update';
import { canEditLocation, canManageLocations } from './workspace/rights';
import { selectLocation, selectOrganization } from './workspace/selection';

export type { RangeWorkspaceSession, RangeWorkspaceState };

/** The organisations and locations of the signed-in user, and the ones the console works for now. */
export class RangeWorkspaceController extends ChangeNotifier {
  private readonly context: WorkspaceContext;
  private currentLoad?: Promise<void>;

  constructor(init: RangeWorkspaceInit) {
    super();
    this.context = new WorkspaceContext(init, () => this.notify());
  }

  get state(): RangeWorkspaceState {
    return this.context.state;
  }

  get organizations(): readonly RangeOrganization[] {
    return this.context.organizations;
  }

  /** Of the current organisation, as far as the user may see them. */
  get locations(): readonly RangeLocation[] {
    return this.context.locations;
  }

  get organization(): RangeOrganization | undefined {
    return this.context.organization;
  }

  get location(): RangeLocation | undefined {
    return this.context.location;
  }

  /** The last failure, for the operator. */
  get errorMessage(): string | undefined {
    return this.context.errorMessage;
  }

  get isChangingLocation(): boolean {
    return this.context.isChangingLocation;
  }

  get updatingLocationId(): string | undefined {
    return this.context.updatingLocationId;
  }

  isUpdatingLocation(locationId: string): boolean {
    return this.context.updatingLocationId === locationId.trim();
  }

  get canManageLocations(): boolean {
    return canManageLocations(this.context);
  }

  canEditLocation(locationId: string): boolean {
    return canEditLocation(this.context, locationId);
  }

  /** Awaited before the current location is left; its failure keeps the location and reaches who wanted to leave. */
  set locationChangeGuard(guard: LocationChangeGuard | undefined) {
    this.context.locationChangeGuard = guard;
  }

  /** Loads the workspace, once. What the server refuses shows in `state` and `errorMessage`. */
  initialize(): Promise<void> {
    if (!this.context.user) {
      this.reset();
      return Promise.resolve();
    }
    this.currentLoad ??= loadWorkspace(this.context);
    return this.currentLoad;
  }

  /** Loads it anew, with the rights of this moment. The current location stays until the server says otherwise. */
  async retry(): Promise<void> {
    const { session } = this.context;
    if (session.state === 'signedIn') await session.revalidate();
    this.currentLoad = undefined;
    await this.initialize();
  }

  reset(): void {
    this.currentLoad = undefined;
    this.context.reset();
  }

  override dispose(): void {
    this.context.end();
    super.dispose();
  }

  selectOrganization(organizationId: string): Promise<void> {
    return selectOrganization(this.context, organizationId);
  }

  selectLocation(locationId: string): Promise<void> {
    return selectLocation(this.context, locationId);
  }

  createOrganization(organization: NewOrganization): Promise<RangeOrganization> {
    return createOrganization(this.context, organization);
  }

  createLocation(location: NewLocation): Promise<RangeLocation> {
    return createLocation(this.context, location);
  }

  createLocationWithoutSelecting(location: NewLocation): Promise<RangeLocation> {
    return createLocationWithoutSelecting(this.context, location);
  }

  reloadLocation(locationId: string): Promise<void> {
    return reloadLocation(this.context, locationId);
  }

  updateLocation(update: RangeLocationUpdate): Promise<RangeLocation> {
    return updateLocation(this.context, update);
  }
}
