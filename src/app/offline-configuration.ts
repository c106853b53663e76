import { Ed25519OfflineGrantVerifier } from '@/features/offline/domain';

/** Why this build cannot work without the server, for the operator; nothing when it can. */
export function offlineConfigurationError(trustedKeysJson: string): string | undefined {
  if (trustedKeysJson.trim() === '') {
    return 'В сборке нет ключей проверки. Обратитесь к администратору и установите корректную сборку Kelo Range.';
  }
  try {
    Ed25519OfflineGrantVerifier.fromBuildDefine(trustedKeysJson);
    return undefined;
  } catch {
    return 'Ключи проверки в этой сборке повреждены. Обратитесь к администратору.';
  }
}
