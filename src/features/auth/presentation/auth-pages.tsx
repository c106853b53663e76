/*
 * Puts together the content of the sign-in pages: a form bound to the flow, its buttons and the
 * links to other pages. The pages decide nothing themselves; a click or a submit calls the flow,
 * which checks, sends and changes the page. They do not subscribe to the flow either, so whatever
 * renders them has to render again when it notifies. While the flow is busy, its state is passed
 * on to the buttons and links that act on it.
 */
import LinkIcon from '@mui/icons-material/Link';
import LoginIcon from '@mui/icons-material/Login';
import RefreshIcon from '@mui/icons-material/Refresh';
import VerifiedIcon from '@mui/icons-material/Verified';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import { smallPrint, surfaces } from '@/core/theme/app-theme';
import type { RangeInvitation } from '../domain/invitation';
import { InlineLink, PrimaryButton, SecondaryButton } from './auth-controls';
import type { AuthFlow } from './auth-flow';
import { AuthForm } from './auth-form';
import { RangePrivacyPolicyLink } from './privacy-policy-link';
import { roleLabels } from './roles';

/**
 * One flow is shared by the pages, which is how typed texts outlast a change of page.
 */
interface PageProps {
  readonly flow: AuthFlow;
}

export function LoginPage({ flow }: PageProps) {
  const { busy } = flow;
  const email = flow.texts['login-field'];
  // The link for a forgotten password stands before the submit button, yet Enter does not press
  // it: a MUI button has the type "button" unless told otherwise.
  return (
    <AuthForm flow={flow} form="login" onSubmit={() => flow.submitLogin()}>
      <Button
        data-testid="login-forgot-link"
        disabled={busy}
        onClick={() => flow.show('forgotPassword', { email })}
        sx={{ alignSelf: 'flex-end', my: -1, px: 1, fontSize: smallPrint(14) }}
      >
        Забыли пароль?
      </Button>
      <PrimaryButton testId="login-submit" label="Войти" busy={busy} />
      <Box>
        <InlineLink
          testId="login-register-link"
          prompt="Нет аккаунта?"
          label="Зарегистрироваться"
          disabled={busy}
          onClick={() => flow.show('registration')}
        />
        <InlineLink
          testId="login-verification-link"
          prompt="Уже получили письмо?"
          label="Подтвердить email"
          disabled={busy}
          onClick={() => flow.show('verification', { email })}
        />
        <InlineLink
          testId="login-invitation-link"
          prompt="Вас пригласили?"
          label="Принять приглашение"
          disabled={busy}
          onClick={() => flow.showInvitation()}
        />
      </Box>
    </AuthForm>
  );
}

export function RegistrationPage({ flow }: PageProps) {
  // There is no step to another page here, because a successful submitRegistration goes to the
  // login or to the verification, depending on whether the e-mail still has to be confirmed.
  return (
    <AuthForm flow={flow} form="registration" onSubmit={() => flow.submitRegistration()}>
      <PrimaryButton testId="registration-submit" label="Создать аккаунт" busy={flow.busy} />
      <RangePrivacyPolicyLink testId="registration-privacy-policy" />
    </AuthForm>
  );
}

export function VerificationPage({ flow }: PageProps) {
  // The prominent button only leads back to the login and therefore has the type "button".
  // Submitting the form sends the letter again, so the two types must not be swapped.
  return (
    <AuthForm flow={flow} form="verification" onSubmit={() => flow.resendVerification()}>
      <InfoBox testId="verification-link-info">
        <LinkIcon color="primary" />
        <Typography variant="body2">
          Ничего копировать не нужно: ссылка в письме сразу подтверждает вашу почту.
        </Typography>
      </InfoBox>
      <PrimaryButton
        testId="verification-return-login"
        type="button"
        label="Перейти ко входу"
        busy={flow.busy}
        onClick={() => flow.returnToLoginAfterVerification()}
      />
      <SecondaryButton
        testId="verification-resend"
        type="submit"
        label="Отправить письмо повторно"
        icon={<RefreshIcon />}
        busy={flow.busy}
      />
    </AuthForm>
  );
}

export function ForgotPasswordPage({ flow }: PageProps) {
  // The link passes no address. The one typed here stays in the flow, which fills it into the
  // login field once the new password is set.
  return (
    <AuthForm flow={flow} form="forgotPassword" onSubmit={() => flow.submitForgotPassword()}>
      <PrimaryButton testId="forgot-submit" label="Отправить письмо" busy={flow.busy} />
      <InlineLink
        testId="forgot-reset-link"
        prompt="Уже есть токен?"
        label="Задать новый пароль"
        disabled={flow.busy}
        onClick={() => flow.show('resetPassword')}
      />
    </AuthForm>
  );
}

export function ResetPasswordPage({ flow }: PageProps) {
  // Saving leads on to the login, whereas going back from here leads to the page before, where a
  // letter can be requested.
  return (
    <AuthForm flow={flow} form="resetPassword" onSubmit={() => flow.submitPasswordReset()}>
      <PrimaryButton testId="reset-submit" label="Сохранить пароль" busy={flow.busy} />
    </AuthForm>
  );
}

export function InvitationPage({ flow }: PageProps) {
  // Present once a lookup has succeeded. Editing the token does not hide the summary at once; the
  // change is noticed when somebody tries to accept, and the flow then forgets the invitation.
  const { busy, invitation } = flow;
  // Two forms side by side, as HTML does not allow one inside the other. Enter thus stays within
  // its own form: in the first it ends in the lookup, in the second in creating the account. The
  // button for an existing account is disabled while the flow is busy but is not itself marked as
  // busy, since the work was started elsewhere.
  return (
    <>
      <AuthForm flow={flow} form="invitation" onSubmit={() => flow.loadInvitation()}>
        <SecondaryButton
          testId="invitation-check"
          type="submit"
          label="Проверить приглашение"
          icon={<VerifiedIcon />}
          busy={busy}
        />
      </AuthForm>
      {invitation && (
        <>
          <InvitationSummary invitation={invitation} />
          <AuthForm flow={flow} form="invitationAccount" onSubmit={() => flow.acceptInvitationAsNewUser()}>
            <PrimaryButton testId="invitation-accept-new" label="Создать аккаунт и принять" busy={busy} />
            <RangePrivacyPolicyLink testId="invitation-privacy-policy" />
            <SecondaryButton
              testId="invitation-existing-login"
              label="У меня уже есть аккаунт"
              icon={<LoginIcon />}
              busy={false}
              disabled={busy}
              onClick={() => flow.continueInvitationWithLogin()}
            />
          </AuthForm>
        </>
      )}
    </>
  );
}

function InvitationSummary({ invitation }: { invitation: RangeInvitation }) {
  const { organizationName, role, locationSummary, email } = invitation;
  // Empty parts are filtered out before joining, so an invitation without a location shows the
  // role alone and no stray dot. Long names and addresses may break anywhere, and the zero minimum
  // width lets the text shrink inside the flex row instead of pushing out of the box.
  return (
    <InfoBox testId="invitation-summary">
      <Box sx={{ minWidth: 0, overflowWrap: 'anywhere' }}>
        <Typography sx={{ fontWeight: 700 }}>{organizationName}</Typography>
        <Typography variant="body2">{[roleLabels[role], locationSummary].filter(Boolean).join(' • ')}</Typography>
        <Typography variant="caption" color="textSecondary">
          {email}
        </Typography>
      </Box>
    </InfoBox>
  );
}

function InfoBox({ testId, children }: { testId: string; children: React.ReactNode }) {
  // A row on a faint ground for an optional icon and a text; the children are centred against each
  // other, also when the text takes several lines.
  return (
    <Box
      data-testid={testId}
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1.5,
        p: 1.5,
        borderRadius: 1,
        bgcolor: surfaces.faint,
      }}
    >
      {children}
    </Box>
  );
}
