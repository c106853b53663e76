/*
 * Runs sign-in, registration and password recovery as operations on the shared SessionContext. A
 * sign-in goes in a fixed order: `openSession` posts the credentials and opens a session, then
 * `enter` loads the user, stores the session and only after that sets the state to `signedIn`. The
 * mark returned by `openSession` ties the later steps to that one session, and `orDrop` uses it to
 * undo a sign-in that fails after the opening. Registration opens no session, and a password reset
 * drops the current one.
 */
import type { RangeApiResponse } from '@/core/api';
import { dataOf } from '@/core/api';
import type { EpochMark, Work } from '@/core/async';
import { FormatError } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { RangeUser } from '../domain/user';
import { loadCurrentUser } from './authorized-calls';
import type { SessionContext } from './session-context';
import { notStored } from './session-errors';

export interface LoginData {
  readonly email: string;
  readonly password: string;
}

export interface RegistrationData extends LoginData {
  readonly firstName: string;
  readonly lastName: string;
  readonly phone: string;
}

export interface RangeRegistrationResult {
  /** The e-mail must be confirmed before the first sign-in. */
  readonly verificationRequired: boolean;
  readonly emailSent: boolean;
}

export function login(context: SessionContext, data: LoginData): Promise<RangeUser> {
  return context.operation(async () => {
    // Stands outside `orDrop`, because there is no mark to drop by until it returns.
    const life = await authenticate(context, data);
    return orDrop(context, life, () => enter(context, life));
  });
}

/** Opens a session for an account; `enter` completes it. */
export async function authenticate(context: SessionContext, { email, password }: LoginData): Promise<EpochMark> {
  return openSession(context, 'auth.login', { email: email.trim(), password });
}

/** Sends what opens a session, with the description of this installation. */
export async function openSession(
  context: SessionContext,
  action: 'auth.login' | 'invite.accept',
  body: Readonly<Record<string, string>>,
  check: (answer: RangeApiResponse) => void = () => {},
): Promise<EpochMark> {
  // Taken before the first wait and checked after each one, so that an answer arriving late does
  // not open a session over whatever has replaced this life meanwhile.
  const before = context.life();
  const clientInfo = await context.clientInfo;
  context.requireLife(before);
  const answer = await context.api.post(action, { body: { ...body, ...clientInfo.toJson() } });
  context.requireLife(before);
  // Runs before the session is opened: a check that throws rejects the answer and nothing has to
  // be undone here.
  check(answer);
  return context.open(answer, action);
}

/** Loads the user and counts the session as signed in, once it is safe in the store. */
export async function enter(context: SessionContext, life: EpochMark): Promise<RangeUser> {
  const user = await loadCurrentUser(context);
  await keep(context);
  // The session may have ended while the user was loading or the store was writing; without this
  // check a dead session would be shown as signed in.
  context.requireLife(life);
  context.state = 'signedIn';
  return user;
}

async function keep(context: SessionContext): Promise<void> {
  try {
    await context.save();
  } catch (error) {
    logFailure('save a new session', error);
    // The cause goes to the log only; the caller gets a refusal that tells the operator what to
    // do.
    throw notStored();
  }
}

/** A sign-in that fails half-way leaves no session behind. */
export async function orDrop<T>(context: SessionContext, life: EpochMark, steps: Work<T>): Promise<T> {
  try {
    return await steps();
  } catch (error) {
    // A mark that is no longer live means that the session has already ended or been replaced, and
    // dropping now could hit its successor. The error is passed on either way.
    if (life.live) await context.drop();
    throw error;
  }
}

export function register(context: SessionContext, person: RegistrationData): Promise<RangeRegistrationResult> {
  return context.operation(async () => {
    const answer = await context.api.post('auth.register', {
      body: { email: person.email.trim(), ...newAccount(person) },
    });
    await context.learnFrom(answer);
    const data = dataOf(answer, 'auth.register');
    // The id is not returned, but an answer without it does not count as a registration.
    if (typeof data.user_id !== 'string' || data.user_id.trim() === '') {
      throw new FormatError('user_id must be a non-empty string.');
    }
    // Only a literal true counts: a missing field, 1 or 'true' gives false.
    return { verificationRequired: data.verification_required === true, emailSent: data.email_sent === true };
  });
}

/**
 * The names and the phone are trimmed, but the password goes exactly as typed, since spaces may
 * belong to it.
 */
export function newAccount(person: Omit<RegistrationData, 'email'>) {
  return {
    password: person.password,
    first_name: person.firstName.trim(),
    last_name: person.lastName.trim(),
    phone: person.phone.trim(),
    locale: 'ru',
  };
}

export function resendVerification(context: SessionContext, email: string): Promise<boolean> {
  return context.operation(async () => {
    const answer = await context.api.post('auth.resendVerification', { body: { email: email.trim() } });
    await context.learnFrom(answer);
    return dataOf(answer, 'auth.resendVerification').email_sent === true;
  });
}

export function requestPasswordReset(context: SessionContext, email: string): Promise<void> {
  return context.operation(async () => {
    await context.learnFrom(await context.api.post('auth.passwordRequest', { body: { email: email.trim() } }));
  });
}

/** Ends any session on this machine: the old password may have been in wrong hands. */
export function resetPassword(context: SessionContext, { password, token }: { password: string; token: string }) {
  return context.operation(async () => {
    await context.api.post('auth.passwordReset', { body: { token: token.trim(), password } });
    // Reached only once the server has taken the new password; a refused token throws above and
    // leaves the session as it was.
    await context.drop();
  });
}
