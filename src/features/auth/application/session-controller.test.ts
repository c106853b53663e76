/*
 * Runs the session through whole scenarios on a `Tablet`, which joins it to a test server and a
 * test secure storage. A scenario sets the conditions with `play`, rewrites single answers with
 * `wire.change`, or stops an answer with `wire.hold` until its release, which fixes the order of
 * overlapping calls. The checks then look at the session's state, at what is left in the storage
 * and at the actions that went over the wire.
 */
import { inspect } from 'node:util';
import { describe, expect, it, vi } from 'vitest';
import { Tablet } from '../testing/tablet';

const sessionKey = 'kelo.range.session.v1';
const deletedUsersKey = 'kelo.range.deleted_users_cleanup.v1';
const lanes = { organization_id: 'org_demo', location_id: 'loc_arena' };
/**
 * Makes a change for `wire.change` that turns an answer into a refusal by editing the envelope in
 * place.
 */
const refused = (code: string) => (envelope: { ok: boolean; error: object }) => {
  envelope.ok = false;
  envelope.error = { code };
};

describe('signing in', () => {
  it('lasts over a restart, without a connection too, until the person signs out', async () => {
    const tablet = await Tablet.signedIn();
    expect(tablet.session.user?.displayName).toBe('Ольга Орлова');

    tablet.play({ outage: true });
    expect(await tablet.restart()).toBe('signedInOffline');
    expect(tablet.session.user?.displayName).toBe('Ольга Орлова');
    // `restore` reports 'signedInOffline' before its background confirmation has ended. Waiting
    // for that one keeps the `revalidate` below from meeting it while the outage still counts.
    await vi.waitUntil(() => !tablet.session.isBusy);
    expect(tablet.session.serverClock.quality).toBe('restored');

    tablet.play({ outage: null });
    expect(await tablet.session.revalidate()).toBe(true);
    expect(tablet.session.state).toBe('signedIn');

    const { refreshToken = '' } = tablet.session.session ?? {};
    const memory = () => inspect(tablet.session, { depth: Number.POSITIVE_INFINITY });
    // Shows that `inspect` reaches the token at all; without this, its absence after the sign-out
    // would prove nothing.
    expect(memory()).toContain(refreshToken);
    await tablet.session.logout();
    expect(tablet.stored()).toBe('');
    expect(memory()).not.toContain(refreshToken);
    expect(await tablet.restart()).toBe('signedOut');
  });

  it.each([
    ['a wrong password', (tablet: Tablet) => tablet.signIn('owner', 'wrong'), 'invalid_credentials'],
    ['an e-mail to be confirmed', (tablet: Tablet) => tablet.signIn('new'), 'email_not_verified'],
    [
      'an answer without the user',
      (tablet: Tablet) => {
        tablet.wire.change('me', (envelope) => delete envelope.data.user);
        return tablet.signIn('owner');
      },
      'invalid_response',
    ],
    [
      'a person other than the one who signed in',
      (tablet: Tablet) => {
        // The sign-in has named the owner, so `requireSameUser` rejects this id with a
        // FormatError, which `alone` turns into 'invalid_response'.
        tablet.wire.change('me', (envelope) => (envelope.data.user.id = 'usr_admin'));
        return tablet.signIn('owner');
      },
      'invalid_response',
    ],
  ])('fails with %s and leaves no session', async (_, signIn, code) => {
    const tablet = new Tablet();
    await tablet.session.initialize();
    await expect(signIn(tablet)).rejects.toMatchObject({ code });
    expect(tablet.session).toMatchObject({ state: 'signedOut', session: undefined, isBusy: false });
    expect(tablet.stored()).toBe('');
  });

  it('fails when the session cannot be stored', async () => {
    const tablet = new Tablet();
    await tablet.session.initialize();
    // A sign-in that cannot be stored counts as failed, unlike an authorised call, which keeps its
    // result when the write after it fails.
    tablet.platform.secure.failNextWrite();
    await expect(tablet.signIn('owner')).rejects.toMatchObject({ code: 'session_not_stored' });
    expect(tablet.session.state).toBe('signedOut');
  });

  it('does not refuse a person because the console is just asking for his rights', async () => {
    const tablet = await Tablet.signedIn('tech');
    const release = tablet.wire.hold('me');
    const question = tablet.session.revalidate();
    const saved = tablet.session.updateAccountProfile({ email: 'tech@range.test', phone: '+79990000000' });
    // With 'me' as the last action sent, the confirmation is under way and the profile update is
    // still waiting for it in `operation`. Only then may the answer go.
    await vi.waitUntil(() => tablet.wire.sent.at(-1) === 'me');
    release();
    await Promise.all([question, saved]);
    expect(tablet.session.user?.phone).toBe('+79990000000');
  });

  it('is the only operation of its time; overtaken by a sign-out it leaves the next person alone', async () => {
    const tablet = new Tablet();
    await tablet.session.initialize();
    const release = tablet.wire.hold('me');
    const signIn = tablet.signIn('owner');
    // The first sign-in is held at 'me' and keeps the session busy, so a second one is refused.
    // `revalidate` does not throw in that case but returns false.
    await expect(tablet.signIn('admin')).rejects.toMatchObject({ code: 'operation_in_progress' });
    expect(await tablet.session.revalidate()).toBe(false);

    await vi.waitUntil(() => tablet.wire.sent.includes('me'));
    // `logout` uses `occupy` rather than `alone`, so the running sign-in cannot refuse it. It ends
    // that sign-in's life, and the answer released later is met with 'session_superseded' while
    // the technician stays signed in.
    await tablet.session.logout();
    await tablet.signIn('tech');
    release();
    await expect(signIn).rejects.toMatchObject({ code: 'session_superseded' });
    expect(tablet.session).toMatchObject({ state: 'signedIn', user: { id: 'usr_tech' } });
  });
});

describe('an authorised call', () => {
  it('renews an expired session once for all calls', async () => {
    const tablet = await Tablet.signedIn();
    tablet.play({ session: 'expire' });
    // All three calls start with the same expired token. They share one run of `context.renewal`,
    // and a call that is refused later finds a newer token in the session and takes that.
    const calls = [1, 2, 3].map(() => tablet.session.authorizedGet('device.list', lanes));
    expect((await Promise.all(calls)).map(({ statusCode }) => statusCode)).toEqual([200, 200, 200]);
    expect(tablet.wire.sent.filter((action) => action === 'auth.refresh')).toHaveLength(1);
  });

  it('ends a session that the server no longer renews', async () => {
    const tablet = await Tablet.signedIn();
    tablet.play({ session: 'revoke' });
    await expect(tablet.session.authorizedGet('device.list', lanes)).rejects.toMatchObject({
      code: 'invalid_refresh_token',
    });
    // `renewNow` drops the session itself when the refresh is refused, so memory and storage are
    // both empty by the time the caller sees the error.
    expect(tablet.session.state).toBe('signedOut');
    expect(tablet.stored()).toBe('');
  });

  it('goes on offline without a connection', async () => {
    const tablet = await Tablet.signedIn();
    tablet.play({ outage: true });
    await expect(tablet.session.authorizedGet('device.list', lanes)).rejects.toMatchObject({ code: 'transport_error' });
    expect(tablet.session.state).toBe('signedInOffline');
  });

  it('succeeds although the session cannot be stored afterwards', async () => {
    const tablet = await Tablet.signedIn();
    tablet.platform.secure.failNextWrite();
    await expect(tablet.session.authorizedGet('device.list', lanes)).resolves.toMatchObject({ statusCode: 200 });
    expect(tablet.session.state).toBe('signedIn');
  });

  it('is never repeated in the name of the next person', async () => {
    const tablet = await Tablet.signedIn();
    tablet.play({ session: 'expire' });
    const release = tablet.wire.hold('device.list');
    const late = tablet.session.authorizedGet('device.list', lanes);
    await tablet.session.logout();
    await tablet.signIn('operator');
    // Emptied in place after the operator's sign-in, so that the list shows only what the late
    // call sends once it is released.
    tablet.wire.sent.length = 0;
    release();
    // The late call's `renew` finds its life ended and returns undefined. So there is neither a
    // refresh nor a second 'device.list', and the refusal goes to the caller.
    await expect(late).rejects.toMatchObject({ code: 'invalid_session' });
    expect(tablet.wire.sent).toEqual([]);
    expect(tablet.session).toMatchObject({ state: 'signedIn', user: { id: 'usr_operator' } });
  });

  it('does not take over the session of somebody whom a renewal names', async () => {
    const tablet = await Tablet.signedIn();
    tablet.play({ session: 'expire' });
    // A renewal that names another user ends the session, because `renewNow` treats a FormatError
    // as the end. The same mismatch in 'me' during a confirmation only sends the owner offline.
    tablet.wire.change('auth.refresh', (envelope) => (envelope.data.user = { id: 'usr_admin', email: 'a@b.test' }));
    await expect(tablet.session.authorizedGet('device.list', lanes)).rejects.toMatchObject({
      code: 'session_refresh_failed',
    });
    expect(tablet.session.user).toBeUndefined();
  });

  it('needs a session', async () => {
    const tablet = new Tablet();
    // Without `initialize` the state is still 'restoring' and there is no session, so the call
    // fails for want of one.
    await expect(tablet.session.authorizedGet('device.list')).rejects.toMatchObject({
      code: 'authentication_required',
    });
  });
});

describe('confirming the session', () => {
  it('never takes over another person and stays offline after any failure but a refusal', async () => {
    const tablet = await Tablet.signedIn();
    tablet.wire.change('me', (envelope) => (envelope.data.user.id = 'usr_admin'));
    expect(await tablet.session.revalidate()).toBe(false);
    expect(tablet.session).toMatchObject({ state: 'signedInOffline', user: { id: 'usr_owner' } });

    // A refusal by code, in contrast to the unusable answer above: `invalidatesSession` accepts
    // this one, and the session is dropped instead of going offline.
    tablet.wire.change('me', refused('session_superseded'));
    expect(await tablet.session.revalidate()).toBe(false);
    expect(tablet.session.state).toBe('signedOut');
  });
});

it('a late answer to a sign-out does not touch the next session', async () => {
  const tablet = await Tablet.signedIn();
  const release = tablet.wire.hold('auth.logout');
  // The refusal arrives while the operator is signing in. The sign-out's credential has no
  // `renew`, so it cannot start a refresh; the filter below finds 'auth.logout' alone.
  tablet.wire.change('auth.logout', refused('invalid_session'));
  await tablet.session.logout();
  const signIn = tablet.signIn('operator');
  release();
  await signIn;
  await tablet.session.revalidate();
  expect(tablet.wire.sent.filter((action) => /logout|refresh/.test(action))).toEqual(['auth.logout']);
  expect(tablet.session).toMatchObject({ state: 'signedIn', user: { id: 'usr_operator' } });
});

describe('the profile', () => {
  // The blanks around the phone number are deliberate: the update trims them, and the stored user
  // is compared with the bare number.
  const profile = { email: 'owner@range.test', phone: ' +79000000000 ' };

  it('changes without losing the rights', async () => {
    const tablet = await Tablet.signedIn();
    const { grants } = tablet.session.user ?? {};
    await tablet.session.updateAccountProfile(profile);
    expect(tablet.session.user).toMatchObject({ phone: '+79000000000', grants });
  });

  it('is not taken from somebody else, and says when it could not be stored', async () => {
    const tablet = await Tablet.signedIn();
    tablet.platform.secure.failNextWrite();
    // `alone` replaces only a FormatError, so the storage's own message comes through unchanged.
    await expect(tablet.session.updateAccountProfile(profile)).rejects.toThrow('The write failed.');
    tablet.wire.change('account.profile.update', (envelope) => (envelope.data.user.id = 'usr_admin'));
    await expect(tablet.session.updateAccountProfile(profile)).rejects.toMatchObject({ code: 'invalid_response' });
    expect(tablet.session.user?.id).toBe('usr_owner');
  });
});

describe('an invitation', () => {
  const token = 'demo-invite-0001';

  it('brings a new person in', async () => {
    const tablet = new Tablet();
    await tablet.session.initialize();
    expect((await tablet.session.invitationInfo(token)).email).toBe('invited@range.test');
    const person = { firstName: 'Иван', lastName: 'Петров', phone: '', password: 'long-enough-1' };
    await tablet.session.acceptInvitationAsNewUser({ ...person, token });
    expect(tablet.session).toMatchObject({ state: 'signedIn', user: { grants: [{ role: 'operator' }] } });
  });

  it('whose answer was lost is accepted at the next try', async () => {
    const tablet = await Tablet.signedIn('operator');
    const invitation = [...tablet.wire.server.world.invitations.values()].find((each) => each.token === token);
    // Addressed to the person signed in and given a role he does not have yet; only a grant that
    // is new can prove the acceptance afterwards.
    Object.assign(invitation ?? {}, { email: 'operator@range.test', role: 'technician' });
    // The server carries out the first acceptance but its answer is lost. The second try gets a
    // 404, loads the rights, finds technician among them and succeeds. That clears the memory of
    // the lost answer, so the third try fails with the plain 404.
    tablet.play({ lose: { 'invite.accept': 1 } });
    await expect(tablet.session.acceptInvitationForCurrentUser(token)).rejects.toMatchObject({
      code: 'transport_error',
    });
    await tablet.session.acceptInvitationForCurrentUser(token);
    expect(tablet.session.user?.grants.map(({ role }) => role)).toContain('technician');
    await expect(tablet.session.acceptInvitationForCurrentUser(token)).rejects.toMatchObject({ statusCode: 404 });
  });

  it('that cannot be accepted leaves nobody signed in', async () => {
    const tablet = new Tablet();
    await tablet.session.initialize();
    const data = { email: 'operator@range.test', password: 'range-dev-2025', token: 'unknown-invitation' };
    // The error comes from the invitation, so the sign-in before it had worked; the session it
    // opened must be gone again.
    await expect(tablet.session.loginAndAcceptInvitation(data)).rejects.toMatchObject({ code: 'invitation_not_found' });
    expect(tablet.session.state).toBe('signedOut');
  });
});

describe('deleting the account', () => {
  it('erases its data, at the next start when it failed before', async () => {
    const tablet = await Tablet.signedIn('operator');
    const announced: unknown[] = [];
    // The id is set before `drop` notifies, so listeners see it during the deletion, although it
    // is undefined again at the end.
    tablet.session.listen(() => announced.push(tablet.session.deletedAccountUserId));
    tablet.session.deletedAccountDataEraser = () => Promise.reject(new Error('The file is open.'));
    await tablet.session.deleteAccount('range-dev-2025');
    expect(announced).toContain('usr_operator');
    expect(tablet.session).toMatchObject({ state: 'signedOut', deletedAccountUserId: undefined });
    // The session is gone, but the mark stays: the eraser failed before `finishDeletedUserCleanup`
    // was reached.
    expect(tablet.stored()).toBe(deletedUsersKey);

    const erase = vi.fn(async () => {});
    // The eraser must be in place before the session is restored, since that is when the marked
    // accounts are finished.
    await tablet.restart((session) => (session.deletedAccountDataEraser = erase));
    expect(erase).toHaveBeenCalledExactlyOnceWith('usr_operator');
    expect(tablet.stored()).toBe('');
  });

  it('changes nothing here when the server does not confirm it', async () => {
    const tablet = await Tablet.signedIn('operator');
    // 1 is truthy but not `true`, so the deletion counts as unconfirmed and stops before the
    // account is marked or the session dropped.
    tablet.wire.change('account.delete', (envelope) => (envelope.data.deleted = 1));
    await expect(tablet.session.deleteAccount('range-dev-2025')).rejects.toMatchObject({ code: 'invalid_response' });
    expect(tablet.session.state).toBe('signedIn');
    expect(tablet.stored()).toBe(sessionKey);
  });

  it('does not keep others out when its list cannot be read', async () => {
    const tablet = await Tablet.signedIn();
    // Broken JSON makes reading the list fail. `pendingCleanups` then goes on with an empty set,
    // so the owner's session is restored and the entry is left untouched.
    tablet.platform.secure.entries.set(deletedUsersKey, '{');
    expect(await tablet.restart()).toBe('signedInOffline');
    expect(tablet.platform.secure.entries.get(deletedUsersKey)).toBe('{');
  });
});
