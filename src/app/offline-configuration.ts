// Not through the domain's index: the sign-in needs none of the rest.
import { readTrustedKeys } from '@/features/offline/domain/trusted-keys';

/** Why this build cannot work without the server, for the operator; nothing when it can. */
export function offlineConfigurationError(trustedKeysJson: string): string | undefined {
  if (trustedKeysJson.trim() === '') {
    return 'В сборке нет ключей проверки. Обратитесь к администратору и установите корректную сборку Kelo Range.';
  }
  try {
    readTrustedKeys(trustedKeysJson);
    return undefined;
  } catch {
    return 'Ключи проверки в этой сборке повреждены. Обратитесь к администратору.';
  }
}
