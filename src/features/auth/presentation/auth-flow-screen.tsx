/*
 * Shows the pages that lead to a session, or a card once there is one. The screen follows two
 * notifiers: the session decides between card and pages, and the `AuthFlow` built on it tells the
 * current page, whether work is running and which message to show. Mounting starts the restoring
 * of the session, and leaving makes the flow forget its passwords.
 */
import DraftsIcon from '@mui/icons-material/Drafts';
import LockResetIcon from '@mui/icons-material/LockReset';
import LoginIcon from '@mui/icons-material/Login';
import MarkEmailUnreadIcon from '@mui/icons-material/MarkEmailUnread';
import PasswordIcon from '@mui/icons-material/Password';
import PersonAddAlt1Icon from '@mui/icons-material/PersonAddAlt1';
import VerifiedUserIcon from '@mui/icons-material/VerifiedUser';
import { type ComponentType, type ReactElement, useEffect, useMemo } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { useBackGesture } from '@/core/ui';
import type { RangeSessionController } from '../application/session-controller';
import { AuthFlow, type AuthPage } from './auth-flow';
import { AuthFrame } from './auth-frame';
import {
  ForgotPasswordPage,
  InvitationPage,
  LoginPage,
  RegistrationPage,
  ResetPasswordPage,
  VerificationPage,
} from './auth-pages';
import { SignedInCard } from './signed-in-card';

interface PageSpec {
  readonly testId: string;
  readonly icon: ReactElement;
  readonly title: string;
  readonly subtitle: string;
}

/**
 * The record type demands an entry for every `AuthPage`, so a new page does not compile until it
 * is described here.
 */
const pages: Readonly<Record<AuthPage, PageSpec & { readonly Content: ComponentType<{ flow: AuthFlow }> }>> = {
  login: {
    testId: 'login-screen',
    icon: <LoginIcon />,
    title: 'Логин',
    subtitle: 'Управляйте точками, играми и оборудованием Kelo.',
    Content: LoginPage,
  },
  registration: {
    testId: 'registration-screen',
    icon: <PersonAddAlt1Icon />,
    title: 'Регистрация',
    subtitle: 'Создайте аккаунт владельца и подтвердите email.',
    Content: RegistrationPage,
  },
  verification: {
    testId: 'verification-screen',
    icon: <DraftsIcon />,
    title: 'Подтверждение email',
    subtitle: 'Откройте письмо и перейдите по ссылке. Email подтвердится автоматически.',
    Content: VerificationPage,
  },
  forgotPassword: {
    testId: 'forgot-password-screen',
    icon: <LockResetIcon />,
    title: 'Восстановление',
    subtitle: 'Мы отправим одноразовую ссылку на email аккаунта.',
    Content: ForgotPasswordPage,
  },
  resetPassword: {
    testId: 'password-reset-screen',
    icon: <PasswordIcon />,
    title: 'Новый пароль',
    subtitle: 'Токен действует один час и используется только один раз.',
    Content: ResetPasswordPage,
  },
  invitation: {
    testId: 'invitation-screen',
    icon: <MarkEmailUnreadIcon />,
    title: 'Приглашение',
    subtitle: 'Проверьте токен из письма и присоединитесь к команде тира.',
    Content: InvitationPage,
  },
};

/**
 * Stands apart from `pages` because being signed in is a state of the session and not a page of
 * the flow; its card also needs the session as a prop.
 */
const signedIn: PageSpec = {
  testId: 'authenticated-screen',
  icon: <VerifiedUserIcon />,
  title: 'Аккаунт подключён',
  subtitle: 'Сессия защищена и готова к работе с точками Kelo.',
};

/** Everything that leads to a signed-in session. */
export function AuthFlowScreen({ session }: { session: RangeSessionController }) {
  // One flow is kept for as long as the session object stays the same. Without the memo each
  // render would make a new flow and lose the page and the message.
  const flow = useNotifier(useMemo(() => new AuthFlow(session), [session]));
  const { state } = useNotifier(session);
  // An offline session counts as signed in. During `restoring` the pages are shown, just as for
  // `signedOut`.
  const isSignedIn = state === 'signedIn' || state === 'signedInOffline';
  const { busy, page } = flow;

  // The cleanup runs at unmounting and also when the session is exchanged, and then acts on the
  // flow that is being left. An effect cannot be async, as it must return its cleanup, so the
  // restoring is not awaited.
  useEffect(() => {
    unawaited(session.initialize(), 'restore the session');
    return () => flow.forgetPasswords();
  }, [session, flow]);

  // The keyboard closes when work begins, so that its outcome can be seen.
  useEffect(() => {
    // The focused element can be null or something other than an HTML element, hence the test
    // before `blur`.
    if (busy && document.activeElement instanceof HTMLElement) document.activeElement.blur();
  }, [busy]);

  // Only a page other than login has somewhere to return to; in the other cases nothing changes
  // and the answer is false.
  useBackGesture(() => {
    if (isSignedIn || page === 'login') return false;
    flow.back();
    return true;
  });

  if (isSignedIn) {
    return (
      <AuthFrame {...signedIn}>
        <SignedInCard flow={flow} session={session} />
      </AuthFrame>
    );
  }
  // `Content` is taken out so that the rest can be spread into the frame as its props.
  const { Content, ...spec } = pages[page];
  // Login is where the flow starts, so it gets no way back; on the other pages the way back is
  // disabled during work.
  const back = page === 'login' ? undefined : { disabled: busy, go: () => flow.back() };
  // The key makes React mount a new frame for each page, so local state of the frame or its
  // content does not pass from one page to the next.
  return (
    <AuthFrame key={page} {...spec} message={flow.message} back={back}>
      <Content flow={flow} />
    </AuthFrame>
  );
}
