/*
 * Puts the state of the shot sound into words for the settings card and decides which microphone
 * states count as a problem. The functions keep no state and read just the three controller fields
 * that the view type picks out.
 */
import type { RangeAcousticShotState, RangeShotSoundController } from '../application/shot-sound-controller';

export type ShotSoundView = Pick<RangeShotSoundController, 'enabled' | 'acousticEnabled' | 'acousticState'>;

const problems: readonly RangeAcousticShotState[] = ['permissionDenied', 'permissionPermanentlyDenied', 'error'];

export function hasMicrophoneProblem({ acousticState }: Pick<ShotSoundView, 'acousticState'>): boolean {
  return problems.includes(acousticState);
}

/**
 * Goes from the outer switch inwards: a microphone problem matters only when both switches are on,
 * and then the drive's data is named as the source.
 */
export function soundSource(view: ShotSoundView): string {
  if (!view.enabled) return 'Звуки выстрелов отключены';
  if (!view.acousticEnabled) return 'Источник — данные привода';
  return hasMicrophoneProblem(view) ? 'Микрофон недоступен — данные привода' : 'Источник — микрофон телефона';
}

/**
 * The record covers the whole union, so a new state does not compile until it has a text.
 */
const microphoneTexts: Readonly<Record<RangeAcousticShotState, string>> = {
  disabled: 'Готово · включится при запуске игры',
  waitingForGame: 'Готово · включится при запуске игры',
  background: 'Приостановлено, пока приложение свернуто',
  requestingPermission: 'Запрашиваем доступ к микрофону…',
  starting: 'Включаем микрофон…',
  listening: 'Микрофон активен · запись не сохраняется',
  permissionDenied: 'Нет доступа · используем данные привода',
  permissionPermanentlyDenied: 'Доступ запрещён · используем данные привода',
  error: 'Микрофон недоступен · используем данные привода',
};

export function microphoneStatus({ enabled, acousticEnabled, acousticState }: ShotSoundView): string {
  if (!enabled) return 'Сначала включите озвучку выстрелов';
  if (!acousticEnabled) return 'Резкий звук запускает озвучку без ожидания данных привода';
  return microphoneTexts[acousticState];
}
