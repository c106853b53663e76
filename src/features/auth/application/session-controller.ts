import type {
  JsonObject,
  QueryValue,
  RangeApiClient,
  RangeApiCredential,
  RangeApiResponse,
  RangeServerCalls,
} from '@/core/api';
import { ChangeNotifier } from '@/core/state';
import type { RangeServerClock } from '@/core/time/server-clock';
import type { RangeInvitation } from '../domain/invitation';
import type { AuthSession, RangeSessionState } from '../domain/session';
import type { RangeUser } from '../domain/user';
import { authorized } from './authorized-calls';
import { revalidate } from './confirmation';
import { deleteAccount } from './deletion';
import {
  acceptInvitationAsNewUser,
  acceptInvitationForCurrentUser,
  invitationInfo,
  loginAndAcceptInvitation,
} from './invitations';
import { logout } from './logout';
import { type AccountProfile, type RangeAccountProfileUpdateResult, updateAccountProfile } from './profile';
import { restore } from './restore';
import { SessionContext, type SessionPlatform } from './session-context';
import {
  type LoginData,
  login,
  type RangeRegistrationResult,
  type RegistrationData,
  register,
  requestPasswordReset,
  resendVerification,
  resetPassword,
} from './sign-in';

export type { RangeAccountProfileUpdateResult, RangeRegistrationResult };

/**
 * The signed-in session and the only door to the range server. Operations fail with a RangeApiException whose message
 * is for the operator. One account operation runs at a time; authorised calls run side by side.
 */
export class RangeSessionController extends ChangeNotifier implements RangeServerCalls {
  private readonly context: SessionContext;
  private restored?: Promise<void>;

  constructor(platform: SessionPlatform) {
    super();
    this.context = new SessionContext(platform, () => this.notify());
  }

  get state(): RangeSessionState {
    return this.context.state;
  }

  get session(): AuthSession | undefined {
    return this.context.session;
  }

  get user(): RangeUser | undefined {
    return this.context.session?.user;
  }

  /** Signing out need not wait for a server that may never answer. */
  get mayLogOut(): boolean {
    return !this.context.isBusy || this.context.confirmation.busy;
  }

  get isBusy(): boolean {
    return this.context.isBusy;
  }

  get serverClock(): RangeServerClock {
    return this.context.serverClock;
  }

  /** The account whose deletion is ending the session: it tells a deletion from an ordinary sign-out. */
  get deletedAccountUserId(): string | undefined {
    return this.context.deletedAccountUserId;
  }

  /** Erases what a deleted account has left on this machine. */
  set deletedAccountDataEraser(eraser: (userId: string) => Promise<void>) {
    this.context.deletedAccountDataEraser = eraser;
  }

  /** Restores the stored session, once. */
  initialize(): Promise<void> {
    this.restored ??= restore(this.context);
    return this.restored;
  }

  /** The console comes back to the foreground: a person may have been in the settings, and set the clock right. */
  resume(): void {
    if (this.serverClock.restoreAgain()) this.notify();
  }

  /** True: the server confirmed the session. */
  revalidate(): Promise<boolean> {
    return revalidate(this.context);
  }

  authorizedGet(action: string, query?: Readonly<Record<string, QueryValue>>): Promise<RangeApiResponse> {
    return this.call((api, credential) => api.get(action, { query, credential }));
  }

  authorizedPost(action: string, body?: JsonObject): Promise<RangeApiResponse> {
    return this.call((api, credential) => api.post(action, { body, credential }));
  }

  authorizedPatch(action: string, body?: JsonObject): Promise<RangeApiResponse> {
    return this.call((api, credential) => api.patch(action, { body, credential }));
  }

  login(data: LoginData): Promise<RangeUser> {
    return login(this.context, data);
  }

  /** `token` may also be the whole link of the invitation letter, here and below. */
  loginAndAcceptInvitation(data: LoginData & { readonly token: string }): Promise<RangeUser> {
    return loginAndAcceptInvitation(this.context, data);
  }

  register(data: RegistrationData): Promise<RangeRegistrationResult> {
    return register(this.context, data);
  }

  /** True: the letter was sent. */
  resendVerification(email: string): Promise<boolean> {
    return resendVerification(this.context, email);
  }

  requestPasswordReset(email: string): Promise<void> {
    return requestPasswordReset(this.context, email);
  }

  resetPassword(data: { readonly password: string; readonly token: string }): Promise<void> {
    return resetPassword(this.context, data);
  }

  invitationInfo(token: string): Promise<RangeInvitation> {
    return invitationInfo(this.context, token);
  }

  acceptInvitationAsNewUser(data: Omit<RegistrationData, 'email'> & { readonly token: string }): Promise<RangeUser> {
    return acceptInvitationAsNewUser(this.context, data);
  }

  acceptInvitationForCurrentUser(token: string): Promise<void> {
    return acceptInvitationForCurrentUser(this.context, token);
  }

  updateAccountProfile(profile: AccountProfile): Promise<RangeAccountProfileUpdateResult> {
    return updateAccountProfile(this.context, profile);
  }

  deleteAccount(currentPassword: string): Promise<void> {
    return deleteAccount(this.context, currentPassword);
  }

  logout(): Promise<void> {
    return logout(this.context);
  }

  private async call(send: AuthorizedSend): Promise<RangeApiResponse> {
    const { context } = this;
    return context.learnFrom(await authorized(context, (credential) => send(context.api, credential)));
  }
}

type AuthorizedSend = (api: RangeApiClient, credential: RangeApiCredential) => Promise<RangeApiResponse>;
