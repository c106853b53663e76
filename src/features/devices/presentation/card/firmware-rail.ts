/*
 * Translates a firmware update's phase into what the rail shows and speaks. Phases that are still
 * running take their texts from a table and get a progress entry; success, handover and failure
 * are built one by one. Any other phase gives `undefined`, which the rail takes as a reason to
 * draw nothing.
 */
import { roundHalfAway } from '@/core/text';
import type { StatusTone } from '@/core/theme/app-theme';
import type { KeloFirmwareUpdatePhase, KeloFirmwareUpdateSnapshot } from '@/features/devices/domain';

export interface FirmwareRailLook {
  readonly tone: StatusTone;
  readonly mark: 'spinner' | 'bluetooth' | 'check' | 'error';
  readonly title: string;
  readonly spoken: string;
  /** Of an update that runs; without a value its end cannot be told. */
  readonly progress?: { readonly share?: number };
  readonly percent?: string;
  readonly trailing?: string;
}

/** How the state of a board's firmware update is told in its card; nothing while there is none. */
export function firmwareRailLook(update: KeloFirmwareUpdateSnapshot): FirmwareRailLook | undefined {
  const { phase, error, resultVersion, targetVersion } = update;
  const stage = stages[phase];
  if (stage) return running(stage, update);
  if (phase === 'success') {
    // With neither version known, `trim` removes the space that would be left at the end.
    const title = `Обновлено до ${resultVersion ?? targetVersion ?? ''}`.trim();
    return { tone: 'success', mark: 'check', title, spoken: 'Прошивка успешно обновлена' };
  }
  if (phase === 'handedOver') {
    const title = `Прошивка ${resultVersion ?? ''} передана · ждём плату`;
    return { tone: 'info', mark: 'spinner', title, spoken: title };
  }
  if (phase !== 'failed') return undefined;
  return {
    tone: 'error',
    mark: 'error',
    title: error ?? 'Не удалось обновить прошивку',
    spoken: error ?? 'Ошибка обновления прошивки',
    trailing: 'ПОВТОРИТЬ',
  };
}

type Stage = Pick<FirmwareRailLook, 'mark' | 'title' | 'spoken'>;

/**
 * Partial on purpose of the lookup: a phase missing here falls through to the checks for results
 * in `firmwareRailLook`.
 */
const stages: Partial<Record<KeloFirmwareUpdatePhase, Stage>> = {
  downloading: { mark: 'spinner', title: 'Загрузка прошивки…', spoken: 'Загрузка прошивки' },
  transferring: { mark: 'bluetooth', title: 'Передача в плату', spoken: 'Передача прошивки в плату' },
  installing: {
    mark: 'spinner',
    title: 'Установка • не выключайте плату',
    spoken: 'Установка прошивки, не выключайте плату',
  },
};

function running(stage: Stage, { phase, progress }: KeloFirmwareUpdateSnapshot): FirmwareRailLook {
  // Installing shows no number even if one is given. The empty object still counts as progress, so
  // the bar is drawn, only without an end.
  if (phase === 'installing' || progress === undefined) return { ...stage, tone: 'info', progress: {} };
  // Held between 0 and 1 before it is rounded: 1.2 reads as 100%, and 0.426 as 43%.
  const share = Math.min(Math.max(progress, 0), 1);
  const percent = `${roundHalfAway(share * 100)}%`;
  return { ...stage, tone: 'info', progress: { share }, percent, spoken: `${stage.spoken}, ${percent}` };
}
