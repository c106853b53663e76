/*
 * Checks the sign-in flow without a screen, by filling its texts, calling its methods and reading
 * the page, message and faults that result. A fresh tablet with an initialized session is built
 * before each test, and its simulated server can be told to fail and records what was sent. Most
 * of the weight lies on invitations, whose token has to survive some detours between pages and be
 * dropped on others.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { Tablet } from '../testing/tablet';
import { type AuthFieldKey, authFields } from './auth-fields';
import { AuthFlow } from './auth-flow';

const password = 'range-dev-2025';
let tablet: Tablet;
let flow: AuthFlow;

beforeEach(async () => {
  tablet = new Tablet();
  await tablet.session.initialize();
  flow = new AuthFlow(tablet.session);
});

/**
 * Goes through edit, as typing does, so a fault shown at a filled field is cleared on the way.
 */
function fill(texts: Partial<Record<AuthFieldKey, string>>): void {
  for (const [key, text] of Object.entries(texts)) flow.edit(key as AuthFieldKey, text);
}

/**
 * The leading space is deliberate: the flow must trim the address for the request and still keep
 * the text as typed.
 */
function signIn(name: string, secret = password): Promise<void> {
  fill({ 'login-field': ` ${name}@range.test`, 'password-field': secret });
  return flow.submitLogin();
}

describe('a field', () => {
  // Blanks count towards the length of a password but do not make one on their own: ten spaces are
  // an empty field, "ninechars" is one short, and "ninechars " with its trailing space has the ten
  // characters needed.
  it.each<[AuthFieldKey, string, string | undefined]>([
    ['login-field', '  ', 'Заполните поле'],
    ['login-field', 'a@b', 'Введите корректный email'],
    ['login-field', '@b.test', 'Введите корректный email'],
    ['login-field', 'b.test@', 'Введите корректный email'],
    ['login-field', ' a@b.test ', undefined],
    ['registration-password', ' '.repeat(10), 'Заполните поле'],
    ['registration-password', 'ninechars', 'Минимум 10 символов'],
    ['registration-password', 'ninechars ', undefined],
    ['reset-confirmation', 'ninechars', 'Пароли не совпадают'],
    ['registration-phone', '', 'Заполните поле'],
    ['invitation-phone', '', undefined],
  ])('%s with "%s": %s', (key, text, fault) => {
    // The reset password is filled in for every row so that the confirmation has something to
    // differ from; here the two differ by the trailing space alone.
    fill({ 'reset-password': 'ninechars ', [key]: text });
    expect(authFields[key].check?.(text, flow.texts)).toBe(fault);
  });
});

describe('a sign-in', () => {
  it.each([
    ['with a wrong password', 'wrong', {}, 'Неверный email или пароль.'],
    ['without a connection', password, { outage: true }, 'Не удалось выполнить запрос к серверу.'],
  ])('%s says so and keeps the e-mail', async (_, secret, switches, text) => {
    tablet.play(switches);
    await signIn('owner', secret);
    expect(flow.message).toEqual({ text, error: true });
    expect(flow.texts).toMatchObject({ 'login-field': ' owner@range.test', 'password-field': '' });
  });

  it('asks the server only when both fields are filled in', async () => {
    await signIn('owner', '');
    expect(flow.faults).toMatchObject({ 'password-field': 'Заполните поле' });
    // The empty password is caught before any request leaves the tablet.
    expect(tablet.wire.sent).toEqual([]);
  });
});

describe('an invitation', () => {
  const token = 'demo-invite-0001';

  beforeEach(async () => {
    flow.showInvitation();
    fill({ 'invitation-token': token });
    await flow.loadInvitation();
  });

  it('waits for the sign-in, also while the e-mail is being confirmed', async () => {
    fill({ 'invitation-token': ` ${token} ` });
    flow.continueInvitationWithLogin();
    expect(flow.texts['login-field']).toBe('invited@range.test');

    // This account is refused for its unconfirmed e-mail, and the token has to outlast both the
    // refusal and the two page changes that follow.
    await signIn('new');
    expect(flow.page).toBe('verification');
    flow.returnToLoginAfterVerification();
    await signIn('operator');
    expect(tablet.wire.sent).toContain('invite.accept');
  });

  it('for somebody else keeps nobody out for good', async () => {
    flow.continueInvitationWithLogin();
    // The first try is refused and remembers the address; the same address a second time counts as
    // insisting and signs in without the invitation.
    await signIn('operator');
    expect(flow.message).toEqual({ text: 'Приглашение отправлено на другой email.', error: true });
    await signIn('operator');
    expect(tablet.session.state).toBe('signedIn');
  });

  it('is accepted by the right person after a sign-in with a wrong account', async () => {
    // Turns an existing account into the invited one. Were the user not found, the values would
    // land in a throwaway object and the last sign-in would fail.
    const invited = tablet.wire.server.world.users.get('usr_new');
    Object.assign(invited ?? {}, { email: 'invited@range.test', emailConfirmed: true });
    flow.continueInvitationWithLogin();
    await signIn('operator');
    await signIn('invited');
    expect(tablet.session.user?.grants).toHaveLength(1);
  });

  it('is forgotten on the way to another page', async () => {
    flow.continueInvitationWithLogin();
    // Leaving for a page other than login or verification drops the token, so going back does not
    // revive it.
    flow.show('registration');
    flow.back();
    await signIn('operator');
    expect(tablet.wire.sent).not.toContain('invite.accept');
    expect(tablet.session.state).toBe('signedIn');
  });

  it('is looked up again when its token was changed', async () => {
    fill({ 'invitation-token': 'another-token' });
    await flow.acceptInvitationAsNewUser();
    expect(flow.invitation).toBeUndefined();
    expect(flow.message).toEqual({ text: 'Токен изменён. Проверьте приглашение ещё раз.', error: true });
  });
});

it('never tells whether an e-mail has an account', async () => {
  const answers = [];
  // The undefined round is the successful one, the others are refusals that would give the account
  // away.
  for (const code of [undefined, 'account_not_found', 'user_not_found']) {
    if (code) tablet.play({ fail: { 'auth.passwordRequest': { status: 404, code } } });
    fill({ 'forgot-email': 'owner@range.test' });
    await flow.submitForgotPassword();
    answers.push(flow.message);
  }
  // Compared as JSON because a Set tells objects apart by identity; equal messages collapse into
  // one entry.
  expect(new Set(answers.map((answer) => JSON.stringify(answer))).size).toBe(1);
  expect(flow.message?.error).toBe(false);
});

it('takes the e-mail along, and leaves passwords behind', async () => {
  fill({ 'login-field': ' owner@range.test ', 'password-field': 'secret' });
  flow.show('forgotPassword', { email: flow.texts['login-field'] });
  flow.show('resetPassword');
  flow.back();
  expect(flow.page).toBe('forgotPassword');
  flow.back();
  // The address is trimmed only in the field it is carried to; the login field keeps its blanks.
  expect(flow).toMatchObject({
    page: 'login',
    texts: { 'login-field': ' owner@range.test ', 'password-field': '', 'forgot-email': 'owner@range.test' },
  });
});
