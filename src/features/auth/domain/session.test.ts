/*
 * Exercises sessions and invitations through the index of the domain folder. Sessions are built
 * from sample answers against a fixed `now`, so that their ends can be compared exactly;
 * invitations are checked for the texts that yield a token and for the summary of their places.
 */
import { describe, expect, it } from 'vitest';
import { addMs, formatUtc, type Instant, parseIso } from '@/core/time/instant';
import { AuthSession, normalizeInvitationToken, RangeInvitation } from '.';

const now = parseIso('2025-01-15T12:00:00Z', 'utc') as Instant;
const tokens = { access_token: 'access-secret', refresh_token: 'refresh-secret' };
const user = { id: 'u1', email: 'a@b.test', grants: [{ role: 'owner', organization_id: 'o1' }] };
/**
 * Instants count microseconds, so 60 000 000 of them make a minute.
 */
const minutesLeft = (instant: Instant) => (instant - now) / 60_000_000;

describe('a session', () => {
  // The last column is minutes. An instant wins over seconds, as 60 seconds would give 1 and not
  // 60; "soon" falls through to 3600 seconds; 0 and 60.5 are both refused, which leaves the
  // default of 30.
  it.each([
    ['nothing', {}, 30],
    ['an instant', { access_expires_at: '2025-01-15T13:00:00+00:00', expires_in: 60 }, 60],
    ['an unreadable instant and seconds as text', { access_expires_at: 'soon', expires_in: ' 3600 ' }, 60],
    ['seconds that make no sense', { access_expires_in: 0, expires_in: 60.5 }, 30],
  ])('ends as told by %s', (_, expiry, minutes) => {
    // `tokens: 1` is not an object, so the reader must go on to `session`.
    const session = AuthSession.fromLoginData({ session: { ...tokens, ...expiry }, tokens: 1 }, { now });
    expect(minutesLeft(session.accessExpiresAt)).toBe(minutes);
  });

  it('is renewed 15 seconds before its end', () => {
    const session = AuthSession.fromLoginData({ ...tokens, expires_in: 60 }, { now });
    expect(session.accessIsExpired(addMs(now, 44_999))).toBe(false);
    expect(session.accessIsExpired(addMs(now, 45_000))).toBe(true);
  });

  it('keeps through a renewal what the answer does not tell', () => {
    const previous = AuthSession.fromLoginData({ tokens: { ...tokens, refresh_expires_in: 60 }, user }, { now });
    // Renewing 5 seconds later keeps a refresh end counted afresh from equalling the previous one
    // by chance.
    const renew = (answer: object) =>
      AuthSession.fromLoginData({ tokens, ...answer }, { now: addMs(now, 5000), previous });
    expect(renew({}).user).toEqual(previous.user);
    expect(renew({}).refreshExpiresAt).toBe(previous.refreshExpiresAt);
    const renamed = renew({ user: { id: 'u1', email: 'new@b.test' } }).user;
    expect(renamed).toMatchObject({ email: 'new@b.test', grants: previous.user?.grants });
    // An empty list is an explicit answer and takes the grants away, unlike a missing one.
    expect(renew({ user: { ...user, grants: [] } }).user?.grants).toEqual([]);
    expect(() => renew({ tokens: { access_token: 'x' } })).toThrow('Session tokens are missing.');
  });

  it('survives storage and shows no token', () => {
    const session = AuthSession.fromLoginData({ tokens, user }, { now });
    const stored = JSON.parse(JSON.stringify(session.toStorageJson()));
    expect(AuthSession.fromStorageJson(stored)).toEqual(session);
    // A null user and an unreadable clock are tolerated, an empty expiry is not.
    expect(AuthSession.fromStorageJson({ ...stored, user: null, server_clock: 'x' }).user).toBeUndefined();
    expect(() => AuthSession.fromStorageJson({ ...stored, refresh_expires_at: '' })).toThrow('incomplete');
    expect(String(session)).toContain(formatUtc(session.accessExpiresAt));
    expect(String(session)).not.toContain('secret');
  });
});

describe('an invitation', () => {
  const token = 'demo-invite-0001';
  const link = `https://range.test/api.php?action=invite.info&token=${token}`;
  const endpoint = new URL('https://range.test/api.php');

  // URL parsing lowers the host and drops the default port 443, so the last variant matches the
  // endpoint.
  it.each([` ${token} `, link, link.replace('range.test', 'RANGE.test:443')])('is found in %s', (input) => {
    expect(normalizeInvitationToken(input, endpoint)).toBe(token);
  });

  // The first two are plain texts that fail the token pattern, one with 9 characters where 10 are
  // needed and one with blanks. Each of the others changes the good link in one respect.
  it.each([
    'too-short',
    'has a blank inside',
    link.replace('https', 'http'),
    link.replace('range.test', 'evil.test'),
    link.replace('range.test', 'user@range.test'),
    link.replace('api.php', 'other.php'),
    link.replace('invite.info', 'invite.accept'),
    `${link}&token=${token}`,
    `${link}&more=1`,
    `${link}#part`,
  ])('is not taken from %s', (input) => {
    expect(() => normalizeInvitationToken(input, endpoint)).toThrow('Вставьте токен');
  });

  const place = (id: string) => ({ id, name: `Точка ${id}` });
  // An empty list lets the single location count; a filled one hides it, and the repeated place 2
  // is counted once.
  it.each([
    [{ locations: [], location: place('1') }, 'Точка 1'],
    [{ locations: [place('1'), place('2'), place('2')], location: place('3') }, '2 точки'],
    [{}, undefined],
  ])('sums up its places: %j', (places, summary) => {
    const invitation = { email: 'a@b.test', role: 'admin', organization: { id: 'o1', name: 'Тир' }, ...places };
    expect(RangeInvitation.fromData({ invitation }).locationSummary).toBe(summary);
    expect(() => RangeInvitation.fromData({ invitation: { ...invitation, role: 'chief' } })).toThrow('role is invalid');
  });
});
