/*
 * Shows a text button that opens the privacy policy page through the platform's links. The button
 * passes on its own liveness check, so a failure is reported in a snack only while the screen that
 * asked is still there.
 */
import Button from '@mui/material/Button';
import { logFailure } from '@/core/log';
import { type ScreenPlatform, showSnack, useAlive, usePlatform } from '@/core/ui';

const rangePrivacyPolicyUrl = `${__UPDATE_ORIGIN__}/programm_update/app/range/privacy.html`;

/** Opens the policy page; says so when that did not work and the asking screen is still there. */
export async function openPrivacyPolicy(links: ScreenPlatform['links'], isShown: () => boolean): Promise<void> {
  // A rejected call is logged and turned into false, so it ends in the same message as a plain
  // refusal. That is also why the button may drop the promise with `void`.
  const isOpen = await links.open(rangePrivacyPolicyUrl).catch((error) => {
    logFailure('open the privacy policy', error);
    return false;
  });
  if (!isOpen && isShown()) showSnack('Не удалось открыть страницу.', { tone: 'error' });
}

export function RangePrivacyPolicyLink({ testId }: { testId: string }) {
  const { links } = usePlatform();
  const alive = useAlive();
  return (
    <Button data-testid={testId} color="inherit" onClick={() => void openPrivacyPolicy(links, alive)}>
      Политика обработки данных
    </Button>
  );
}
