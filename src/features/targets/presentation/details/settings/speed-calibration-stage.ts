/*
 * Turns a calibration status into one line of text, chosen first by stage and then by state.
 */
import type { TargetMotorSpeedCalibrationState, TargetMotorSpeedCalibrationStatus } from '../../../hardware/domain';

const moving: ReadonlySet<TargetMotorSpeedCalibrationState> = new Set([
  'positioning',
  'testing',
  'verifying',
  'saving',
]);

/** What a calibration of the drive does just now. */
export function speedCalibrationStage(status: TargetMotorSpeedCalibrationStatus | undefined): string {
  if (!status) return 'Готово к запуску';
  const { stage, testSpeed, selectedSpeed, testStabilizationMs, selectedStabilizationMs } = status;
  const passes = `${status.confirmedCycles}/${status.requiredCycles}`;
  // Past the speed stage the moving states get texts about the rest time: in stabilizationVerify,
  // 50 ms with 3 of 5 cycles reads "Проверка 50 мс · 3/5". States outside the set, such as
  // complete or failed, fall through to the table whatever the stage.
  if (stage !== 'speed' && moving.has(status.state)) {
    return stage === 'stabilizationVerify'
      ? `Проверка ${testStabilizationMs} мс · ${passes}`
      : `Подбор стабилизации · ${testStabilizationMs} мс`;
  }
  // Keyed by the whole state type, so a state added there fails to compile until it has a text
  // here.
  const texts: Readonly<Record<TargetMotorSpeedCalibrationState, string>> = {
    idle: 'Готово к запуску',
    positioning: 'Подготовка первого цикла',
    testing: `Цикл на скорости ${testSpeed} шаг/с`,
    verifying: `Контроль ${testSpeed} шаг/с · ${passes}`,
    saving: 'Сохранение результата',
    complete:
      selectedStabilizationMs < 50
        ? `Выбрано ${selectedSpeed} шаг/с`
        : `${selectedSpeed} шаг/с · стабилизация ${selectedStabilizationMs} мс`,
    failed: 'Калибровка не выполнена',
    aborted: 'Калибровка остановлена',
  };
  return texts[status.state];
}
