/*
 * Shows the games that still wait on this tablet to reach the server, in three views over one
 * WaitingGames object: a warning for whoever played them, a note beside the question about signing
 * out, and a card per person who left games here. Each view reads its list through useNotifier,
 * keeps no state of its own and draws nothing for an empty list.
 */
import Typography from '@mui/material/Typography';
import { useEffect } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { count } from '@/core/text';
import { ErrorCard } from '@/core/ui';
import { importError } from '@/features/range/presentation/audit/codes';
import type { WaitingGames } from '../application/waiting-games';
import type { WaitingGame } from '../domain';

interface WaitingGamesProps {
  readonly waiting: WaitingGames;
}

const waitingText = ({ length }: readonly WaitingGame[]) =>
  `Ждут отправки на сервер: ${count(length, 'игра', 'игры', 'игр')}`;

/** Why the server has refused some of the games; nothing when it has refused none. */
function refusalText(games: readonly WaitingGame[]): string | undefined {
  // A game without a refusal adds nothing, and the set keeps equal codes once: three games refused
  // for one reason give one phrase.
  const reasons = new Set(games.flatMap(({ refusal }) => refusal ?? []));
  return reasons.size > 0 ? `Ответ сервера: «${[...reasons].map(importError).join('», «')}».` : undefined;
}

/** For somebody who has no place to work at any more. */
export function OwnWaitingGames({ waiting }: WaitingGamesProps) {
  const { own } = useNotifier(waiting);
  if (own.length === 0) return null;
  const refusal = refusalText(own);
  return (
    <ErrorCard
      testId="own-waiting-games"
      severity="warning"
      title={waitingText(own)}
      text={
        refusal
          ? `${refusal} Сообщите об этом владельцу тира.`
          : 'Вы провели их на этом планшете. Не выходите из аккаунта, пока они не отправлены, или сообщите о них владельцу тира.'
      }
    />
  );
}

/** A part of the question whether to sign out; nothing when the server has everything. */
export function SignOutNote({ waiting }: WaitingGamesProps) {
  const { own } = useNotifier(waiting);
  // Asks for the user's waiting games when the note is mounted, and again if another object is
  // passed. Effects run after the render, so the note can appear a moment later than the question
  // around it.
  useEffect(() => unawaited(waiting.lookForOwn(), 'look for games that wait'), [waiting]);
  if (own.length === 0) return null;
  return (
    <Typography data-testid="sign-out-waiting-games" sx={{ mt: 1.5, color: 'warning.main' }}>
      {`${waitingText(own)}. После выхода всё останется на этом планшете, пока вы снова не войдёте здесь.`}
    </Typography>
  );
}

const howToSend =
  'Игры сохранены на этом планшете. Сервер принимает их только от самого сотрудника: попросите его войти здесь. Если доступ закрыт, сначала верните его.';

/** For the owner, or the administrator of the location. */
export function LeftGamesCards({ waiting }: WaitingGamesProps) {
  const { left } = useNotifier(waiting);
  // Trying again is offered just where a game was refused; games that are merely unsent need the
  // employee to sign in, as howToSend says.
  return left.map((person) => {
    const refusal = refusalText(person.games);
    return (
      <ErrorCard
        key={person.userId}
        testId={`left-games-${person.userId}`}
        severity="warning"
        title={`${person.name}. ${waitingText(person.games)}`}
        text={[refusal, howToSend].filter(Boolean).join(' ')}
        retry={refusal ? () => unawaited(waiting.tryAgain(person), 'let refused games be sent again') : undefined}
      />
    );
  });
}
