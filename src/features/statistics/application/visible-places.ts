/*
 * Decides which location a signed-in person may look at and turns their wish into a question for
 * the server. The list comes from the workspace, and the right to see the organisation as a whole
 * comes from the access policy. Callers either fall back with orFirst or fail with require, and
 * questionOf then goes through at to add the interval. Every getter reads workspace and session
 * afresh, so a change of user or location takes effect on the next call.
 */
import { ArgumentError } from '@/core/errors';
import type { Instant } from '@/core/time/instant';
import { RangeAccessPolicy, type RangeUser } from '@/features/auth/domain';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import type { RangeLocation } from '@/features/workspace/domain';
import { RangeStatisticsCalendarInterval } from '../domain';
import type { Wish } from './loads';
import type { StatisticsQuestion } from './statistics-server';

export type StatisticsWorkspace = Pick<RangeWorkspaceController, 'organization' | 'location' | 'locations'>;

/** The locations whose statistics the signed-in person may see. No id stands for all of them together. */
export class VisiblePlaces {
  private readonly workspace: StatisticsWorkspace;
  private readonly session: { readonly user: RangeUser | undefined };

  constructor(workspace: StatisticsWorkspace, session: { readonly user: RangeUser | undefined }) {
    this.workspace = workspace;
    this.session = session;
  }

  get locations(): readonly RangeLocation[] {
    return this.workspace.locations;
  }

  get includeAllTogether(): boolean {
    const { organization } = this.workspace;
    const { user } = this.session;
    if (!organization || !user) return false;
    return new RangeAccessPolicy(user).statisticsScope(organization.id) === 'organization';
  }

  /**
   * Undefined has two meanings here: all locations together when that is allowed, or no selected
   * location when it is not. Check includeAllTogether to tell them apart.
   */
  get first(): string | undefined {
    return this.includeAllTogether ? undefined : this.workspace.location?.id;
  }

  /** The place itself as long as it may be seen. */
  orFirst(locationId: string | undefined): string | undefined {
    const isVisible = locationId === undefined ? this.includeAllTogether : this.find(locationId) !== undefined;
    return isVisible ? locationId : this.first;
  }

  require(locationId: string | undefined): void {
    if (locationId === undefined) {
      if (this.includeAllTogether) return;
      throw new ArgumentError('Organization-wide statistics are not available.', 'locationId');
    }
    if (!this.find(locationId)) throw new ArgumentError('Unknown location.', 'locationId', locationId);
  }

  find(locationId: string | undefined): RangeLocation | undefined {
    return this.locations.find(({ id }) => id === locationId);
  }

  /** What has to be asked for there; nothing while nobody may see it. */
  at(locationId: string | undefined) {
    const { organization, locations } = this.workspace;
    if (!organization || !this.session.user) return undefined;
    const organizationId = organization.id;
    // The whole is cut into days by the organisation's time zone, a single place by its own, so
    // one instant can fall on different dates.
    if (locationId === undefined) return { organizationId, locationId, locations, timeZone: organization.timezone };
    const location = this.find(locationId);
    return location && { organizationId, locationId, locations: [location], timeZone: location.timezone };
  }

  /** Fails with a FormatError when the location has no known time zone. */
  questionOf({ locationId, period, interval }: Wish, now: Instant): StatisticsQuestion | undefined {
    const place = this.at(locationId);
    if (!place) return undefined;
    const { timeZone, ...where } = place;
    // An interval is reused only while period and zone both still fit; otherwise changing from a
    // Berlin to a Moscow location would keep Berlin's midnights. The replacement starts again from
    // now, so the date leafed to is lost.
    const isUsable = interval?.period === period && interval.timeZone === timeZone.trim();
    return {
      ...where,
      interval: isUsable ? interval : RangeStatisticsCalendarInterval.containing(now, period, timeZone),
    };
  }
}
