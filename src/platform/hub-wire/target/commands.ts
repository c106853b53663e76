/** What a target understands. From 48 on its bootloader answers. */
export const targetCommands = {
  confirmFirmware: 1,
  getInfo: 2,
  getStatus: 3,
  getConfiguration: 4,
  setConfiguration: 5,
  setAddress: 6,
  getHallSensor: 8,
  captureHallNeutral: 9,
  captureHallLocked: 10,
  captureHallFree: 11,
  getHallCalibration: 12,
  getStatistics: 13,
  getApplicationVersion: 14,
  raise: 16,
  lower: 17,
  cycle: 18,
  stop: 19,
  clearFault: 20,
  getSerialNumber: 21,
  setSerialNumber: 22,
  getLocation: 23,
  setLocation: 24,
  startHallAutoCalibration: 28,
  getHallAutoCalibration: 29,
  motorTuning: 30,
  startMotorSpeedCalibration: 31,
  setTestLeds: 32,
  setLighting: 33,
  getMotorSpeedCalibration: 34,
  enterBootloader: 48,
  getBootInfo: 49,
  beginFirmware: 50,
  writeFirmware: 51,
  endFirmware: 52,
  abortFirmware: 53,
  startApplication: 54,
  getBootVersions: 55,
} as const;

/** What a target can do. A hub session uses the same numbers for other things. */
export const targetCapabilities = {
  cycles: 0x0004,
  addressChange: 0x0100,
  hallCalibration: 0x0200,
  firmwareUpdate: 0x0800,
  hallAutoCalibration: 0x2000,
  motorTuning: 0x4000,
  motorSpeedCalibration: 0x8000,
} as const;

/** First byte of a reply whose target did as it was told. */
export const accepted = 0;
