/*
 * Holds the state behind the sign-in pages and turns submits into calls on the session. A submit
 * checks the fields of its form, clears the old message, runs its steps and ends in a new page, a
 * message or a handled refusal; the passwords of that form are wiped afterwards in either case.
 * Page changes, submits and invitation steps are turned away while the session is busy, whereas
 * typing is not. An invitation is first looked up, then accepted either with a new account or
 * together with a later sign-in, and its token is carried across pages for that purpose.
 */
import { RangeApiException } from '@/core/api';
import { logFailure } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import { operatorText } from '@/core/ui/operator-text';
import type { RangeSessionController } from '../application/session-controller';
import type { RangeInvitation } from '../domain/invitation';
import { type AuthFieldKey, type AuthFormName, type AuthTexts, authFields, authForms, emailCheck } from './auth-fields';

export type AuthPage = 'login' | 'registration' | 'verification' | 'forgotPassword' | 'resetPassword' | 'invitation';

export interface AuthMessage {
  readonly text: string;
  readonly error: boolean;
}

/** What to do about a refusal that says more than "no". */
type Refusals = Readonly<Record<string, () => void>>;

/**
 * The field that receives an address handed to show. A page without an entry ignores it:
 * registration, for example, keeps whatever its own field holds.
 */
const emailFields: Partial<Record<AuthPage, AuthFieldKey>> = {
  login: 'login-field',
  verification: 'verification-email',
  forgotPassword: 'forgot-email',
};

/**
 * The way to a signed-in session: which page is shown, what was typed and what came of it. Whatever was typed stays,
 * except for passwords, which go with every attempt and every page.
 */
export class AuthFlow extends ChangeNotifier {
  page: AuthPage = 'login';
  message?: AuthMessage;
  /**
   * One empty string for every known field, so that reads and trims never meet undefined.
   */
  texts = Object.fromEntries(Object.keys(authFields).map((key) => [key, ''])) as AuthTexts;
  /** What is wrong with the fields of the last attempt. */
  faults: Partial<AuthTexts> = {};
  /** The invitation that was looked up, and for which token. */
  invitation?: RangeInvitation;
  private verifiedToken?: string;
  /** Accepted together with the next sign-in. */
  private pendingToken?: string;
  /** Signed in with last, and not the one who was invited. */
  private strangerEmail?: string;
  private readonly session: RangeSessionController;

  constructor(session: RangeSessionController) {
    super();
    this.session = session;
  }

  /**
   * Restoring counts as busy too, so nothing can be submitted before the session knows whether
   * somebody is signed in.
   */
  get busy(): boolean {
    return this.session.isBusy || this.session.state === 'restoring';
  }

  edit(key: AuthFieldKey, text: string): void {
    // The texts are replaced, not changed in place, so an object read earlier keeps its values.
    // Only the fault of the edited field goes; the others stay until the next attempt or page.
    this.texts = { ...this.texts, [key]: text };
    this.faults = { ...this.faults, [key]: undefined };
    this.notify();
  }

  show(page: AuthPage, { email, notice }: { email?: string; notice?: string } = {}): void {
    // Steps that end in a page change rely on this: the session must be idle again by the time its
    // promise settles, or the change is silently dropped.
    if (this.busy) return;
    this.forgetPasswords();
    // The token survives login and verification, because somebody with an unconfirmed e-mail goes
    // from one to the other and back before signing in.
    if (page !== 'login' && page !== 'verification') this.pendingToken = undefined;
    const emailField = emailFields[page];
    // A blank address leaves the field as it was, so an empty login field does not erase one typed
    // elsewhere.
    if (emailField && email?.trim()) this.texts = { ...this.texts, [emailField]: email.trim() };
    this.page = page;
    this.faults = {};
    this.say(notice);
  }

  back(): void {
    // No address is passed, so the texts typed before are found again unchanged.
    this.show(this.page === 'resetPassword' ? 'forgotPassword' : 'login');
  }

  /** Begins a new invitation; the one before is forgotten. */
  showInvitation(): void {
    // Checked here as well as in show, since otherwise the invitation would be lost although the
    // page stays.
    if (this.busy) return;
    this.forgetInvitation();
    this.show('invitation');
  }

  /**
   * Without an argument it covers the fields of all forms, as a page change needs; submit passes
   * just the fields of its own form.
   */
  forgetPasswords(keys: readonly AuthFieldKey[] = Object.values(authForms).flat()): void {
    const passwords = keys.filter((key) => authFields[key].kind === 'password');
    this.texts = { ...this.texts, ...Object.fromEntries(passwords.map((key) => [key, ''])) };
    this.notify();
  }

  submitLogin(): Promise<void> {
    const { 'login-field': typed, 'password-field': password } = this.texts;
    const email = typed.trim();
    const signIn = async () => {
      // Somebody refused as a stranger who tries the same address again gets a plain login,
      // without the invitation. Another address still goes with the token.
      const isInsisting = email === this.strangerEmail;
      if (this.pendingToken === undefined || isInsisting) await this.session.login({ email, password });
      else await this.signInWithInvitation({ email, password, token: this.pendingToken });
      // Reached only after a success. A refused attempt keeps the token for the next one, unless
      // doubtInvitation has dropped it.
      this.pendingToken = undefined;
    };
    return this.submit('login', signIn, {
      email_not_verified: () =>
        this.show('verification', { email, notice: 'Подтвердите email, затем вернитесь ко входу.' }),
    });
  }

  private async signInWithInvitation(data: { email: string; password: string; token: string }): Promise<void> {
    try {
      await this.session.loginAndAcceptInvitation(data);
    } catch (error) {
      // Only refusals about the invitation raise doubts; a wrong password or a lost connection
      // leaves the token untouched. The error is thrown on either way, so that submit can show it.
      if (error instanceof RangeApiException && error.code.startsWith('invitation_')) this.doubtInvitation(data.email);
      throw error;
    }
  }

  /**
   * Who has taken the wrong account may go on with the right one, or insist and sign in without the invitation. One
   * that cannot be accepted at all would keep the person out at every further try.
   */
  private doubtInvitation(email: string): void {
    if (email.toLowerCase() === this.invitation?.email.toLowerCase()) this.pendingToken = undefined;
    else this.strangerEmail = email;
  }

  submitRegistration(): Promise<void> {
    return this.submit('registration', async () => {
      // Read once before the request, because the text may be edited while it runs and the next
      // page should name the address that was registered.
      const email = this.texts['registration-email'].trim();
      const { verificationRequired, emailSent } = await this.session.register({
        email,
        firstName: this.texts['registration-first-name'],
        lastName: this.texts['registration-last-name'],
        password: this.texts['registration-password'],
        phone: this.texts['registration-phone'],
      });
      if (!verificationRequired) {
        this.show('login', { email, notice: 'Регистрация завершена. Теперь войдите в аккаунт.' });
        return;
      }
      const notice = emailSent
        ? 'Письмо отправлено. Перейдите по ссылке, чтобы подтвердить email.'
        : 'Аккаунт создан. Отправьте письмо подтверждения повторно.';
      this.show('verification', { email, notice });
    });
  }

  async resendVerification(): Promise<void> {
    const email = this.texts['verification-email'];
    const fault = emailCheck(email, this.texts);
    // A bad address is told as the message of the page. While the session is busy nothing is said
    // here, and submit turns the call away itself.
    if (fault && !this.busy) return this.say(fault, true);
    await this.submit('verification', async () => {
      await this.session.resendVerification(email);
      this.say('Если аккаунт ожидает подтверждения, письмо отправлено повторно.');
    });
  }

  returnToLoginAfterVerification(): void {
    this.show('login', {
      email: this.texts['verification-email'],
      notice: 'После подтверждения по ссылке войдите в аккаунт.',
    });
  }

  /** The answer is the same whether the account exists or not: nobody learns here who has one. */
  submitForgotPassword(): Promise<void> {
    // Shared by the success and by the refusals that would reveal a missing account, so the
    // wording cannot drift apart. Other failures, such as a lost connection, are still shown as
    // errors.
    const told = () => this.say('Если аккаунт с таким email существует, письмо для сброса отправлено.');
    const request = async () => {
      await this.session.requestPasswordReset(this.texts['forgot-email']);
      told();
    };
    return this.submit('forgotPassword', request, {
      account_not_found: told,
      email_not_found: told,
      user_not_found: told,
    });
  }

  submitPasswordReset(): Promise<void> {
    return this.submit('resetPassword', async () => {
      const { 'reset-password': password, 'reset-token': token } = this.texts;
      await this.session.resetPassword({ password, token });
      // The address comes from the page before. Whoever arrived there without typing one keeps the
      // text of the login field.
      this.show('login', { email: this.texts['forgot-email'], notice: 'Пароль изменён. Войдите с новым паролем.' });
    });
  }

  loadInvitation(): Promise<void> {
    return this.submit('invitation', async () => {
      const token = this.texts['invitation-token'];
      // A failed lookup also forgets an earlier invitation, so its details do not stay on the page
      // beside the error.
      this.invitation = await this.session.invitationInfo(token).catch((error) => {
        this.forgetInvitation();
        throw error;
      });
      // Taken from the text that was sent, not from the field, which may have been edited during
      // the request. A token changed meanwhile then fails the comparison in invitationIsVerified.
      this.verifiedToken = token.trim();
      this.say('Приглашение проверено. Создайте аккаунт или войдите в существующий.');
    });
  }

  async acceptInvitationAsNewUser(): Promise<void> {
    // The token is compared before submit starts, and a mismatch leaves its own message and sends
    // nothing.
    if (this.busy || !this.invitation || !this.invitationIsVerified()) return;
    const accept = async () => {
      await this.session.acceptInvitationAsNewUser({
        firstName: this.texts['invitation-first-name'],
        lastName: this.texts['invitation-last-name'],
        password: this.texts['invitation-password'],
        phone: this.texts['invitation-phone'],
        token: this.texts['invitation-token'],
      });
    };
    await this.submit('invitationAccount', accept, { login_required: () => this.continueInvitationWithLogin() });
  }

  /** The next sign-in accepts the invitation, also after a confirmation of the e-mail in between. */
  continueInvitationWithLogin(): void {
    if (this.busy || !this.invitation || !this.invitationIsVerified()) return;
    // Only remembered here; submitLogin hands it over with the credentials.
    this.pendingToken = this.verifiedToken;
    this.show('login', {
      email: this.invitation.email,
      notice: 'Войдите с email приглашения — роль будет добавлена автоматически.',
    });
  }

  async logout(): Promise<void> {
    if (this.busy) return;
    // Read before signing out, as the session may have no user afterwards, and used to fill in the
    // login field again.
    const email = this.session.user?.email;
    try {
      await this.session.logout();
      this.show('login', { email, notice: 'Вы вышли из аккаунта.' });
    } catch (error) {
      // A failure is only logged: page and message stay as they were.
      logFailure('sign out', error);
    }
  }

  /**
   * The common path of the forms. Its promise also resolves when the attempt was turned away or
   * failed, so callers learn the outcome from page, message and faults.
   */
  private async submit(form: AuthFormName, steps: () => Promise<void>, refusals: Refusals = {}): Promise<void> {
    if (this.busy || !this.passes(form)) return;
    this.say(undefined);
    try {
      await steps();
    } catch (error) {
      // A refusal with a handler of its own replaces the error text; anything else, including
      // errors that did not come from the API, is put into words for the person.
      const handle = error instanceof RangeApiException ? refusals[error.code] : undefined;
      if (handle) handle();
      else this.say(operatorText(error, 'Не удалось завершить операцию. Попробуйте ещё раз.'), true);
    } finally {
      this.forgetPasswords(authForms[form]);
    }
  }

  private passes(form: AuthFormName): boolean {
    // Every field is checked, not just up to the first fault, so two empty fields are both marked
    // at once. Fields in order are entered as undefined, which wipes the faults of the last
    // attempt.
    const found = authForms[form].map((key) => [key, authFields[key].check?.(this.texts[key], this.texts)] as const);
    this.faults = Object.fromEntries(found);
    this.notify();
    return found.every(([, fault]) => fault === undefined);
  }

  /** A changed token needs another look: nobody joins a team that was not shown. */
  private invitationIsVerified(): boolean {
    // Blanks around the token do not count: " demo-invite-0001 " still matches the token looked up
    // without them.
    if (this.texts['invitation-token'].trim() === this.verifiedToken) return true;
    this.forgetInvitation();
    this.say('Токен изменён. Проверьте приглашение ещё раз.', true);
    return false;
  }

  private forgetInvitation(): void {
    this.invitation = undefined;
    this.verifiedToken = undefined;
  }

  private say(text: string | undefined, error = false): void {
    // Without a text the old message is removed, as happens at the start of a submit and on a page
    // change without a notice.
    this.message = text === undefined ? undefined : { text, error };
    this.notify();
  }
}
