/*
 * Keeps a user's last choice of organisation and location, and JSON copies of both lists, in the
 * preferences. The public methods only pick a name and convert the value; read and write do the
 * access, calling `open` each time. Choices are stored as plain text, while the copies pass
 * through the records' toJson and fromJson.
 */
import { FormatError, parseJson } from '@/core/errors';
import { logFailure, logLine } from '@/core/log';
import type { OpenPreferences } from '@/platform/ports';
import { RangeLocation, RangeOrganization } from '../domain';

/**
 * Where a person worked last, and copies of the lists that were to choose from: a restarted console goes on there while
 * the server is still being asked.
 */
export class RangeWorkspaceStore {
  private readonly open: OpenPreferences;
  private readonly userId: string;

  constructor(open: OpenPreferences, userId: string) {
    this.open = open;
    this.userId = userId;
  }

  chosenOrganizationId(): Promise<string | undefined> {
    return this.read('organization');
  }

  /**
   * Kept for each organisation apart, so that coming back to one finds the location last chosen
   * there.
   */
  chosenLocationId(organizationId: string): Promise<string | undefined> {
    return this.read(`${organizationId}.location`);
  }

  chooseOrganization(organizationId: string): Promise<void> {
    return this.write('organization', organizationId);
  }

  chooseLocation(organizationId: string, locationId: string): Promise<void> {
    return this.write(`${organizationId}.location`, locationId);
  }

  /** Fails with a FormatError when the copy cannot be read, here and below. */
  async organizations(): Promise<RangeOrganization[] | undefined> {
    return listOf(await this.read('organizations.cache.v1'), RangeOrganization.fromJson);
  }

  async locations(organizationId: string): Promise<RangeLocation[] | undefined> {
    return listOf(await this.read(`${organizationId}.locations.cache.v1`), RangeLocation.fromJson);
  }

  keepOrganizations(organizations: readonly RangeOrganization[]): Promise<void> {
    return this.write('organizations.cache.v1', textOf(organizations));
  }

  keepLocations(organizationId: string, locations: readonly RangeLocation[]): Promise<void> {
    return this.write(`${organizationId}.locations.cache.v1`, textOf(locations));
  }

  /**
   * Removes the copy of the organisations alone; the chosen ids and the copies of the locations
   * stay.
   */
  async forgetOrganizations(): Promise<void> {
    await (await this.open()).remove(this.keyOf('organizations.cache.v1'));
  }

  /** Preferences that cannot be read must not keep anybody from working: the server knows the rest. */
  private async read(name: string): Promise<string | undefined> {
    try {
      const value = await (await this.open()).get(this.keyOf(name));
      // A value of another type counts as nothing saved.
      return typeof value === 'string' ? value : undefined;
    } catch (error) {
      logFailure('read the workspace', error);
      return undefined;
    }
  }

  /**
   * A refusal by `set` is only logged, but an error thrown by it or by `open` reaches the caller,
   * unlike in read.
   */
  private async write(name: string, value: string): Promise<void> {
    const isSaved = await (await this.open()).set(this.keyOf(name), value);
    if (!isSaved) logLine(`There was no room to save ${name} of the workspace.`);
  }

  private keyOf(name: string): string {
    // For user u1 the name 'organization' becomes kelo.range.workspace.u1.organization, so people
    // who share a device keep separate choices. Another pattern would leave everything saved
    // before unread.
    return `kelo.range.workspace.${this.userId}.${name}`;
  }
}

function textOf(records: readonly (RangeLocation | RangeOrganization)[]): string {
  return JSON.stringify(records.map((record) => record.toJson()));
}

/**
 * Tells a missing copy from an empty one: no text gives undefined, '[]' gives an empty list.
 */
function listOf<T>(text: string | undefined, read: (item: unknown) => T): T[] | undefined {
  if (text === undefined) return undefined;
  const list = parseJson(text);
  if (!Array.isArray(list)) throw new FormatError('Expected a list.');
  return list.map(read);
}
