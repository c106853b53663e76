/*
 * Keeps a session as a read-only value: two tokens with their ends, the user and a snapshot of the
 * server clock. A server answer may leave gaps, which are filled from the previous session or from
 * default lifetimes; a stored session must have its tokens and ends complete. A change makes a new
 * object, so whoever holds a session has to replace it with the result.
 */
import { FormatError } from '@/core/errors';
import { isObject, readInt } from '@/core/json';
import { presentValue } from '@/core/record';
import { addMs, formatUtc, type Instant, parseIso } from '@/core/time/instant';
import { RangeServerClockSnapshot } from '@/core/time/server-clock';
import { grantLists } from './roles';
import { type Json, textOf } from './texts';
import { RangeUser } from './user';

/**
 * - `restoring`: the stored session is being read.
 * - `signedIn`: the server confirmed the session.
 * - `signedInOffline`: there is a session that the server did not confirm lately.
 */
export type RangeSessionState = 'restoring' | 'signedIn' | 'signedInOffline' | 'signedOut';

/**
 * Lifetimes for an answer without a usable expiry: 30 minutes for access, 30 days for refresh.
 */
const accessLifeMs = 1_800_000;
const refreshLifeMs = 2_592_000_000;
/** An access token this near its end is renewed before it is used. */
const renewBeforeMs = 15_000;

interface AuthSessionInit {
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly accessExpiresAt: Instant;
  readonly refreshExpiresAt: Instant;
  readonly user?: RangeUser;
  readonly serverClockSnapshot?: RangeServerClockSnapshot;
}

/** One signed-in session. Its text form shows no token. */
export class AuthSession {
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly accessExpiresAt: Instant;
  readonly refreshExpiresAt: Instant;
  readonly user?: RangeUser;
  readonly serverClockSnapshot?: RangeServerClockSnapshot;

  constructor(init: AuthSessionInit) {
    this.accessToken = presentValue(init.accessToken, 'accessToken');
    this.refreshToken = presentValue(init.refreshToken, 'refreshToken');
    this.accessExpiresAt = init.accessExpiresAt;
    this.refreshExpiresAt = init.refreshExpiresAt;
    this.user = init.user;
    this.serverClockSnapshot = init.serverClockSnapshot;
  }

  /** Reads the answer of a sign-in, or of a renewal when there is a previous session. */
  static fromLoginData(data: Json, { now, previous }: { now: Instant; previous?: AuthSession }): AuthSession {
    // Tokens may lie under `tokens`, under `session` or at the top level. The first of the two
    // members that is an object is taken, even if it holds no tokens.
    const tokens = firstObject(data.tokens, data.session) ?? data;
    const accessToken = textOf(tokens, 'access_token');
    const refreshToken = textOf(tokens, 'refresh_token');
    // Both are required at a renewal too: the refresh token of the previous session is not carried
    // over.
    if (!accessToken || !refreshToken) throw new FormatError('Session tokens are missing.');
    // The refresh end may come from the previous session, the access end may not: a new access
    // token with no stated end gets its default from `now`.
    return new AuthSession({
      accessToken,
      refreshToken,
      accessExpiresAt:
        readExpiry(tokens, ['access_expires_at', 'expires_at'], ['access_expires_in', 'expires_in'], now) ??
        addMs(now, accessLifeMs),
      refreshExpiresAt:
        readExpiry(tokens, ['refresh_expires_at'], ['refresh_expires_in'], now) ??
        previous?.refreshExpiresAt ??
        addMs(now, refreshLifeMs),
      user: readUser(firstObject(data.user, data.profile, tokens.user), previous?.user),
      serverClockSnapshot: previous?.serverClockSnapshot,
    });
  }

  static fromStorageJson(json: Json): AuthSession {
    const accessToken = textOf(json, 'access_token');
    const refreshToken = textOf(json, 'refresh_token');
    const accessExpiresAt = readInstant(json.access_expires_at);
    const refreshExpiresAt = readInstant(json.refresh_expires_at);
    // No default lifetime is used here; counted from the moment of reading, it would prolong the
    // session at each start.
    if (!accessToken || !refreshToken || accessExpiresAt === undefined || refreshExpiresAt === undefined) {
      throw new FormatError('Stored session is incomplete.');
    }
    return new AuthSession({
      accessToken,
      refreshToken,
      accessExpiresAt,
      refreshExpiresAt,
      user: isObject(json.user) ? RangeUser.fromJson(json.user) : undefined,
      serverClockSnapshot: RangeServerClockSnapshot.tryFromJson(json.server_clock),
    });
  }

  /**
   * The keys are those that `fromStorageJson` reads, so both must change together. An absent user
   * or clock is written as null and comes back as undefined.
   */
  toStorageJson() {
    return {
      version: 2,
      access_token: this.accessToken,
      refresh_token: this.refreshToken,
      access_expires_at: formatUtc(this.accessExpiresAt),
      refresh_expires_at: formatUtc(this.refreshExpiresAt),
      user: this.user?.toJson() ?? null,
      server_clock: this.serverClockSnapshot?.toJson() ?? null,
    };
  }

  /** Whatever is not given stays as it is. */
  copyWith(changes: { user?: RangeUser; serverClockSnapshot?: RangeServerClockSnapshot }): AuthSession {
    // The spread carries over the tokens and their ends. Because `??` takes undefined as not
    // given, a user or snapshot can be replaced this way but not removed.
    return new AuthSession({
      ...this,
      user: changes.user ?? this.user,
      serverClockSnapshot: changes.serverClockSnapshot ?? this.serverClockSnapshot,
    });
  }

  accessIsExpired(now: Instant): boolean {
    // The bound is inclusive: a token with exactly 15 seconds left already counts as expired.
    return this.accessExpiresAt <= addMs(now, renewBeforeMs);
  }

  toString(): string {
    const until = `accessExpiresAt: ${formatUtc(this.accessExpiresAt)}, refreshExpiresAt: ${formatUtc(this.refreshExpiresAt)}`;
    return `AuthSession(accessToken: <redacted>, refreshToken: <redacted>, ${until}, userId: ${this.user?.id ?? null})`;
  }
}

function firstObject(...values: unknown[]): Json | undefined {
  return values.find(isObject);
}

/** An answer that says nothing of grants leaves those of the same user as they were. */
function readUser(json: Json | undefined, previous: RangeUser | undefined): RangeUser | undefined {
  // A renewal may answer with tokens alone, and the known user then stays.
  if (!json) return previous;
  const user = RangeUser.fromJson(json);
  // The presence of a key decides, not its value: an empty list or null also counts as telling,
  // and the old grants are then dropped.
  const tellsGrants = grantLists.some((key) => key in json);
  return previous?.id === user.id && !tellsGrants ? user.withGrants(previous.grants) : user;
}

function readInstant(value: unknown): Instant | undefined {
  return typeof value === 'string' ? (parseIso(value.trim(), 'local') ?? undefined) : undefined;
}

function readExpiry(
  tokens: Json,
  instantKeys: readonly string[],
  secondsKeys: readonly string[],
  now: Instant,
): Instant | undefined {
  // All instant keys are tried before any count of seconds, and an unreadable one does not end the
  // search.
  const instant = instantKeys.map((key) => readInstant(tokens[key])).find((value) => value !== undefined);
  if (instant !== undefined) return instant;
  // Unreadable, zero and negative counts are passed over, so a later key can still supply the
  // value. 3600 gives `now` plus 3 600 000 ms.
  const seconds = secondsKeys
    .map((key) => readInt(tokens[key], { numberText: true }))
    .find((value) => typeof value === 'number' && value > 0);
  return typeof seconds === 'number' ? addMs(now, seconds * 1000) : undefined;
}
