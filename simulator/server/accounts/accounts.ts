/*
 * Carries out the account actions of the simulated server: sign-in, registration, password reset,
 * profile, deletion and invitations. The kernel's table leads from an action's name to a function,
 * which reads its fields, checks them against the shared `ServerWorld` and then changes it. Since
 * `refuse` ends the call, the checks stand before the changes, and a refused call leaves accounts
 * as they were. Sign-in and acceptance by a new user meet in `signIn`, which issues the tokens.
 */
import type { Fields } from '../fields';
import { type Actions, audit, type Call, refuse, signedIn } from '../kernel';
import type { SimInvitation, SimUser } from '../records';
import type { ServerWorld } from '../world';
import { joinByInvitation, locationNames, openInvitation } from './invitations';
import { letterToken, sendLetter } from './mail';
import { hashPassword } from './passwords';
import { endSession, issueTokens, spendRefreshToken } from './sessions';

const RESET_LIFE_MS = 3_600_000;
/**
 * Lets the empty string through, which takes a number away. Otherwise a plus, a digit from 1 to 9
 * and 6 to 24 more characters are needed, separators included: +7 999 123 passes, +0 999 123 does
 * not.
 */
const PHONE = /^(\+[1-9][\d\s().-]{6,24})?$/;
const INVITATION_TOKEN = /^[A-Za-z0-9_-]{10,256}$/;

/**
 * The functions are declared further down; hoisting lets the table name them here.
 */
export const accountsActions: Actions = {
  'auth.login': login,
  'auth.refresh': refresh,
  'auth.register': register,
  'auth.resendVerification': resendVerification,
  'auth.passwordRequest': requestPasswordReset,
  'auth.passwordReset': resetPassword,
  'auth.logout': logout,
  me,
  'account.profile.update': updateProfile,
  'account.delete': deleteAccount,
  'invite.info': invitationInfo,
  'invite.accept': acceptInvitation,
};

// --- Sessions -----------------------------------------------------------------------------------

function login(call: Call): object {
  const email = call.fields.text('email');
  const password = call.fields.text('password');
  // Runs before the credentials are looked at, so a call without client data is refused even with
  // the right password.
  readClientInfo(call.fields);
  const user = userByEmail(call.world, email);
  // One answer for both cases, so it does not tell whether the address has an account.
  if (!user || !isPassword(user, password)) return refuse(401, 'invalid_credentials', 'Неверный email или пароль.');
  // Comes after the password, so only someone who knows it learns that the address is unconfirmed.
  if (!user.emailConfirmed) return refuse(403, 'email_not_verified', 'Подтвердите email по ссылке из письма.');
  return signIn(call, user);
}

function signIn(call: Call, user: SimUser): object {
  // The `Set` gives one entry for each organisation: two locations of the same one make two grants
  // but one entry. A user without grants leaves none.
  for (const organizationId of new Set(grantsOf(call.world, user).map((grant) => grant.organization_id)))
    audit(call, {
      action: 'auth.login',
      organizationId,
      actorId: user.id,
      entity: { type: 'user', id: user.id },
    });
  return { tokens: issueTokens(call.world, user), user: userJson(user) };
}

function refresh(call: Call): object {
  const token = call.fields.text('refresh_token');
  readClientInfo(call.fields);
  const holder = spendRefreshToken(call.world, token);
  if (!holder) return refuse(401, 'invalid_refresh_token', 'Сессия завершена. Войдите снова.');
  // Passing the session on continues it, where `signIn` passes none. A renewal is not audited as a
  // sign-in either.
  return { tokens: issueTokens(call.world, holder.user, holder.session), user: userJson(holder.user) };
}

/** Succeeds with any token: a refusal would make the client renew a session that may be another user's by then. */
function logout(call: Call): object {
  // Works on the bearer token alone, without `signedIn`, which would refuse an ended session.
  endSession(call.world, call.bearer);
  return {};
}

function me(call: Call): object {
  const user = signedIn(call);
  return { user: userJson(user), memberships: grantsOf(call.world, user) };
}

// --- Registration and passwords -----------------------------------------------------------------

function register(call: Call): object {
  const email = call.fields.email('email');
  const password = readNewPassword(call.fields);
  // The 1 makes the phone number required here, unlike on accepting an invitation.
  const names = readNames(call.fields, 1);
  // Checked after all fields have been read, so a malformed call is refused for its fields first.
  requireFreeEmail(call.world, email);
  const user = createUser(call.world, { email, password, ...names, emailConfirmed: false });
  sendVerification(call.world, email);
  return { user_id: user.id, verification_required: true, email_sent: true };
}

function resendVerification(call: Call): object {
  const user = userByEmail(call.world, call.fields.text('email'));
  // False for an unknown address as well as for a confirmed one. As a constant it also tells
  // TypeScript that `user` is defined in the next line.
  const isAwaited = user !== undefined && !user.emailConfirmed;
  if (isAwaited) sendVerification(call.world, user.email);
  return { email_sent: isAwaited };
}

function sendVerification(world: ServerWorld, address: string): void {
  sendLetter(world, { kind: 'verification', address, token: letterToken() });
}

/** What the link in a verification letter does, for a new account or a new address of an old one. */
export function confirmEmail(world: ServerWorld, email: string): void {
  const address = email.trim().toLowerCase();
  // An awaited change of address is looked for first, and only then an account that already has
  // the address.
  const changed = [...world.users.values()].find((user) => !user.deleted && user.pendingEmail === address);
  const user = changed ?? userByEmail(world, address) ?? refuse(404, 'account_not_found', 'Аккаунт не найден.');
  if (changed) {
    // Someone else may have taken the address since the change was asked for. The check must come
    // before the assignment, or two accounts would share it.
    requireFreeEmail(world, address);
    changed.email = address;
    changed.pendingEmail = undefined;
  }
  // Applies to both cases, so a change also confirms an account that never was.
  user.emailConfirmed = true;
}

function requestPasswordReset(call: Call): object {
  const user = userByEmail(call.world, call.fields.text('email'));
  if (!user) return refuse(404, 'account_not_found', 'Аккаунт не найден.');
  const token = letterToken();
  // Filed under the token, because the reset call brings no address. A letter sent at 12:00 works
  // until just before 13:00.
  call.world.passwordResets.set(token, { userId: user.id, expiresAt: call.now + RESET_LIFE_MS });
  sendLetter(call.world, { kind: 'password_reset', address: user.email, token });
  return {};
}

function resetPassword(call: Call): object {
  const token = call.fields.text('token');
  const password = readNewPassword(call.fields);
  const reset = call.world.passwordResets.get(token);
  // An unknown and an expired token both leave `user` undefined and so get the same refusal.
  const user = reset && reset.expiresAt > call.now ? call.world.users.get(reset.userId) : undefined;
  if (!user || user.deleted) return refuse(404, 'reset_token_invalid', 'Ссылка недействительна.');
  // Spent only after every check: a password that is too short was refused above and leaves the
  // token usable.
  call.world.passwordResets.delete(token);
  user.passwordHash = hashPassword(user.id, password);
  // Ends the sessions begun before this moment; the new password has to be used to sign in again.
  user.sessionsFrom = call.now;
  return {};
}

// --- The account itself -------------------------------------------------------------------------

function updateProfile(call: Call): object {
  const user = signedIn(call);
  const email = call.fields.email('email');
  const phone = call.fields.text('phone', { min: 0, pattern: PHONE });
  // Neither the current nor the pending address counts as new, so a change of phone alone needs no
  // password.
  const isNew = email !== user.email && email !== user.pendingEmail;
  if (isNew) {
    // Both checks precede the first assignment; a refusal leaves the phone number unchanged too.
    requirePassword(user, call.fields.optionalText('current_password'));
    requireFreeEmail(call.world, email);
  }
  // An empty field removes the stored number.
  user.phone = phone || undefined;
  // The current address typed again takes a change back.
  user.pendingEmail = email === user.email ? undefined : email;
  if (!user.pendingEmail) return { user: userJson(user) };
  // Also reached when the pending address is sent again, which is how a lost letter is replaced.
  sendLetter(call.world, { kind: 'email_change', address: email, token: letterToken() });
  return { user: userJson(user), email_change: { requested: true, email_sent: true } };
}

function deleteAccount(call: Call): object {
  const user = signedIn(call);
  // Only a literal true will do; a missing flag is refused like a false one.
  if (call.fields.optionalFlag('confirm') !== true) call.fields.refuse('confirm');
  // Guards against a client that shows one account while its session belongs to another.
  if (call.fields.id('expected_user_id') !== user.id)
    refuse(409, 'account_changed', 'Выполнен вход в другой аккаунт. Войдите снова.');
  requirePassword(user, call.fields.text('current_password'));
  // The row stays for the games that name it, without anything that names the person.
  Object.assign(user, { deleted: true, email: '', pendingEmail: undefined, phone: undefined });
  // Lookups by address skip deleted rows, so this account can neither sign in nor block its old
  // address.
  Object.assign(user, { firstName: undefined, lastName: undefined, passwordHash: '' });
  // A `Map` may lose the current entry during its own iteration, so no copy is needed.
  for (const member of call.world.members.values()) if (member.userId === user.id) call.world.members.delete(member.id);
  return { deleted: true };
}

// --- Invitations --------------------------------------------------------------------------------

function invitationInfo(call: Call): object {
  const invitation = openInvitation(call.world, call.fields.text('token', { pattern: INVITATION_TOKEN }));
  const organisation = call.world.organisations.get(invitation.organizationId);
  // With a single location the answer names it in `location` as well; with none or several, only
  // the list speaks.
  const locations = locationNames(call.world, invitation.locationIds);
  return {
    invitation: {
      email: invitation.email,
      role: invitation.role,
      organization: { id: invitation.organizationId, name: organisation?.name },
      location: locations.length === 1 ? locations[0] : undefined,
      locations,
    },
  };
}

function acceptInvitation(call: Call): object {
  const invitation = openInvitation(call.world, call.fields.text('token', { pattern: INVITATION_TOKEN }));
  // Without a session the caller is treated as a new person, who must bring a password and names.
  if (!call.user) return acceptAsNewUser(call, invitation);
  // Compared before joining, so the invitation stays open for the one it was sent to.
  if (call.user.email !== invitation.email)
    return refuse(403, 'invitation_for_another_email', 'Приглашение отправлено на другой email.');
  joinByInvitation(call.world, invitation, call.user);
  auditAcceptance(call, invitation, call.user);
  return { accepted: true };
}

function acceptAsNewUser(call: Call, invitation: SimInvitation): object {
  // All input is read before the account is created, so a bad field leaves neither an account nor
  // a used invitation.
  const password = readNewPassword(call.fields);
  const names = readNames(call.fields, 0);
  readClientInfo(call.fields);
  // An existing account is not touched from here. Its holder signs in and returns through the
  // other branch of `acceptInvitation`.
  if (userByEmail(call.world, invitation.email))
    return refuse(409, 'login_required', 'Аккаунт с этим email уже есть. Войдите, чтобы принять приглашение.');
  // The letter reached the person, so the address needs no other proof.
  const user = createUser(call.world, { email: invitation.email, password, ...names, emailConfirmed: true });
  // Must come before `signIn`, which takes the organisations to audit from the grants; without a
  // membership the sign-in would leave no entry.
  joinByInvitation(call.world, invitation, user);
  auditAcceptance(call, invitation, user);
  return { ...signIn(call, user), accepted: true };
}

function auditAcceptance(call: Call, { id, organizationId, role, locationIds }: SimInvitation, user: SimUser): void {
  // The entry names a location only if the invitation has exactly one; otherwise it stands for the
  // organisation.
  audit(call, {
    action: 'invite.accept',
    organizationId,
    locationId: locationIds.length === 1 ? locationIds[0] : undefined,
    actorId: user.id,
    entity: { type: 'invitation', id },
    payload: { role },
  });
}

// --- Shared -------------------------------------------------------------------------------------

function readClientInfo(fields: Fields): void {
  // The values are not kept: reading them is the check, as a missing or unfit one refuses the
  // call.
  fields.text('device_name');
  fields.oneOf('platform', ['android']);
  fields.text('app_version');
}

function readNewPassword(fields: Fields): string {
  const password = fields.text('password');
  // Ten characters pass and nine do not. Spaces count, as nothing is trimmed here.
  if (password.length < 10) refuse(422, 'weak_password', 'Пароль должен содержать не менее 10 символов.');
  return password;
}

/**
 * `minPhone` decides about the number: 1 requires it, while 0 lets an empty one through, stored as
 * undefined.
 */
function readNames(fields: Fields, minPhone: number): Pick<SimUser, 'firstName' | 'lastName' | 'phone' | 'locale'> {
  return {
    firstName: fields.text('first_name', { max: 100 }),
    lastName: fields.text('last_name', { max: 100 }),
    phone: fields.text('phone', { min: minPhone, max: 40 }) || undefined,
    locale: fields.oneOf('locale', ['ru']),
  };
}

function userByEmail(world: ServerWorld, email: string): SimUser | undefined {
  // Only the wanted address is normalised, so the stored ones must already be in lower case to be
  // found.
  const wanted = email.trim().toLowerCase();
  return [...world.users.values()].find((user) => !user.deleted && user.email === wanted);
}

function requireFreeEmail(world: ServerWorld, email: string): void {
  if (userByEmail(world, email)) refuse(409, 'email_taken', 'Этот email уже занят.');
}

function isPassword(user: SimUser, password: string): boolean {
  // The user's id goes into the hash, so equal passwords of two users do not share one, and a hash
  // is of use only with its own row.
  return user.passwordHash === hashPassword(user.id, password);
}

/**
 * The default turns a missing password into an empty one, which is refused like a wrong one.
 */
function requirePassword(user: SimUser, password = ''): void {
  if (!isPassword(user, password)) refuse(403, 'invalid_password', 'Неверный текущий пароль.');
}

function createUser(
  world: ServerWorld,
  { password, ...fields }: Omit<SimUser, 'id' | 'passwordHash'> & { readonly password: string },
): SimUser {
  // The id has to exist first, because the password is hashed with it.
  const id = world.newId('usr');
  // `password` was taken out of `fields` above, so only its hash gets into the row.
  const user: SimUser = { id, ...fields, passwordHash: hashPassword(id, password) };
  world.users.set(id, user);
  return user;
}

function userJson(user: SimUser): object {
  // Names its fields one by one, so the password hash and the deletion mark never reach an answer.
  return {
    id: user.id,
    email: user.email,
    pending_email: user.pendingEmail,
    first_name: user.firstName,
    last_name: user.lastName,
    phone: user.phone,
    locale: user.locale,
  };
}

/** One grant for every location, or one without a location for the whole organisation. */
function grantsOf(world: ServerWorld, user: SimUser) {
  // Members that are not active give no grant. One with two locations gives two, and one with an
  // empty list gives a single grant whose `location_id` is null.
  return [...world.members.values()]
    .filter((member) => member.userId === user.id && member.status === 'active')
    .flatMap(({ role, organizationId, locationIds }) =>
      (locationIds.length ? locationIds : [null]).map((locationId) => ({
        role,
        organization_id: organizationId,
        location_id: locationId,
      })),
    );
}
