import { createHmac, randomUUID, timingSafeEqual } from 'node:crypto';
import { developmentKeys } from '../../keys';
import type { SimUser } from '../records';
import type { ServerWorld } from '../world';

const ACCESS_LIFE_MS = 30 * 60_000;
const REFRESH_LIFE_MS = 30 * 86_400_000;
/** The answer to a renewal may get lost: the client then comes again with the token it still has. */
const RENEWED_TOKEN_GRACE_MS = 60_000;

interface Claims {
  readonly kind: 'access' | 'refresh';
  readonly id: string;
  readonly world: string;
  readonly user: string;
  readonly session: string;
  readonly issued: number;
  readonly expires: number;
}

/** A signed-in person with the session of the token. */
interface SessionHolder {
  readonly user: SimUser;
  readonly session: string;
}

interface TokenPair {
  readonly access_token: string;
  readonly refresh_token: string;
  readonly access_expires_at: string;
  readonly refresh_expires_at: string;
}

/** Both tokens of a new session, or of the given one after a renewal. */
export function issueTokens(world: ServerWorld, user: SimUser, session: string = randomUUID()): TokenPair {
  // Never at or before the instant that ended the tokens so far, however quickly the client comes back.
  const issued = Math.max(world.now(), sessionsFrom(world, user) + 1);
  const common = { world: world.name, user: user.id, session, issued };
  const accessExpires = issued + ACCESS_LIFE_MS;
  const refreshExpires = issued + REFRESH_LIFE_MS;
  return {
    access_token: sign({ ...common, kind: 'access', id: randomUUID(), expires: accessExpires }),
    refresh_token: sign({ ...common, kind: 'refresh', id: randomUUID(), expires: refreshExpires }),
    access_expires_at: new Date(accessExpires).toISOString(),
    refresh_expires_at: new Date(refreshExpires).toISOString(),
  };
}

function sessionsFrom(world: ServerWorld, user: SimUser): number {
  return Math.max(world.accessTokensFrom, world.refreshTokensFrom, user.sessionsFrom ?? 0);
}

export function holderOfAccessToken(world: ServerWorld, token: string | undefined): SessionHolder | undefined {
  const claims = readToken(world, token, 'access');
  return claims && claims.issued > world.accessTokensFrom ? holder(world, claims) : undefined;
}

/** Takes a refresh token; it works once, and for a short while after. */
export function spendRefreshToken(world: ServerWorld, token: string): SessionHolder | undefined {
  const claims = readToken(world, token, 'refresh');
  if (!claims || claims.issued <= world.refreshTokensFrom) return undefined;
  const spentAt = world.spentRefreshTokens.get(claims.id);
  if (spentAt !== undefined && world.now() - spentAt > RENEWED_TOKEN_GRACE_MS) return undefined;
  const found = holder(world, claims);
  if (found && spentAt === undefined) world.spentRefreshTokens.set(claims.id, world.now());
  return found;
}

/** Ends the session that a token belongs to; a token that says nothing ends nothing. */
export function endSession(world: ServerWorld, token: string | undefined): void {
  const claims = token === undefined ? undefined : verify(token);
  if (claims?.world === world.name) world.endedSessions.add(claims.session);
}

function readToken(world: ServerWorld, token: string | undefined, kind: Claims['kind']): Claims | undefined {
  const claims = token === undefined ? undefined : verify(token);
  if (claims?.kind !== kind || claims.world !== world.name || claims.expires <= world.now()) return undefined;
  return claims;
}

function holder(world: ServerWorld, claims: Claims): SessionHolder | undefined {
  const user = world.users.get(claims.user);
  if (!user || user.deleted || world.endedSessions.has(claims.session)) return undefined;
  if (claims.issued <= (user.sessionsFrom ?? 0)) return undefined;
  return { user, session: claims.session };
}

function sign(claims: Claims): string {
  const content = Buffer.from(JSON.stringify(claims)).toString('base64url');
  return `${content}.${seal(content).toString('base64url')}`;
}

function verify(token: string): Claims | undefined {
  const [content = '', signature = ''] = token.split('.');
  const given = Buffer.from(signature, 'base64url');
  const expected = seal(content);
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return undefined;
  return JSON.parse(Buffer.from(content, 'base64url').toString());
}

function seal(content: string): Buffer {
  return createHmac('sha256', developmentKeys().sessionSecret).update(content).digest();
}
