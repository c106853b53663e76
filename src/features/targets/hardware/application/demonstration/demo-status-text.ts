/*
 * Turns the hub's status message into the one line of text shown for the demonstration. The stage
 * number picks a sentence and the details that may follow it; a number without an entry counts as
 * the end, and the last status then tells a normal stop from a failure.
 */
import type { TargetSequentialDemoStatus } from '@/platform/hub-wire';

/** What the hub says that it does, by its number for the stage; `target` and `cycles` stand behind it. */
const stages: Readonly<Record<number, readonly [text: string, ...shown: ('target' | 'cycles')[]]>> = {
  1: ['Проверка мишеней', 'target'],
  2: ['Подъём', 'target', 'cycles'],
  3: ['Все мишени подняты', 'cycles'],
  4: ['Опускание', 'target', 'cycles'],
  5: ['Останавливаем демо', 'target'],
  6: ['Случайные мишени', 'target', 'cycles'],
  7: ['Световая волна', 'target', 'cycles'],
  8: ['Пауза перед повтором', 'cycles'],
  9: ['Световая погоня', 'target', 'cycles'],
  10: ['Смена цели', 'target', 'cycles'],
  11: ['Ожидание условного выстрела', 'target', 'cycles'],
  12: ['Световая заставка', 'cycles'],
  13: ['Общее мигание', 'cycles'],
  14: ['Подъём для интро', 'target', 'cycles'],
  15: ['Подготовка к игре', 'target', 'cycles'],
  16: ['Световые акценты', 'cycles'],
  17: ['Подготовка мишеней', 'target'],
  18: ['Подъём новой мишени', 'target'],
  19: ['Ожидание попадания', 'target'],
  20: ['Выключаем подсветку', 'target'],
  21: ['Опускаем мишень', 'target'],
};

export const stoppingStage = 5;
/**
 * In this stage the count is shown as changes of target, even when it is zero.
 */
const waitingForHit = 19;

export function demoStatusText({ phase, currentAddress, cycles, lastStatus }: TargetSequentialDemoStatus): string {
  // Zero means nothing to show, so the part becomes empty and leaves no stray separator.
  const parts = {
    target: currentAddress === 0 ? '' : ` · RS-485 №${currentAddress}`,
    cycles: cycles === 0 ? '' : ` · циклов ${cycles}`,
  };
  const [text, ...shown] = stages[phase] ?? [];
  if (text === undefined) {
    return lastStatus === 'ok' ? `Демо остановлено${parts.cycles}` : `Демо остановлено: ${lastStatus}`;
  }
  // Stage 2 with address 3 and 4 cycles gives "Подъём · RS-485 №3 · циклов 4".
  const line = text + shown.map((part) => parts[part]).join('');
  return phase === waitingForHit ? `${line} · смен ${cycles}` : line;
}
