/*
 * Gives tests of the details sheet one fixed configuration, one hall calibration and a fake hub
 * that answers with them. The hub's reading mocks are replaced when it is built, so a test that
 * needs another answer has to override them afterwards.
 */
import { bytesOfHex } from '@/core/bytes';
import { instantFromMs } from '@/core/time/instant';
import { TargetConfiguration, type TargetHallCalibration, type TargetNode } from '../../hardware/domain';
import { FakeTargetHub, targetNode, targetStatus } from '../../hardware/testing/fake-target-hub';

/** Hall thresholds 1600 and 2400, search limit off, everything else usual. */
export const configuration = TargetConfiguration.fromBytes(
  bytesOfHex('e803f4016400400660091400140 02c01c8003200 6400c8000a00ffffffff010001809001'.replaceAll(' ', '')),
);

export const calibration: TargetHallCalibration = {
  stageFlags: 15,
  neutralAdc: 2048,
  raisedLockedAdc: 3100,
  raisedFreeAdc: 900,
  lowerLimit: 1500,
  upperLimit: 2600,
  lockedState: 2,
};

/** A hub whose target answers what its sheet asks. */
export function detailsHub(target: TargetNode = targetNode()): FakeTargetHub {
  const hub = new FakeTargetHub([target]);
  // Looked up at each call, so a reading reflects what a test has meanwhile done to node 1.
  // Without such a node the usual status is given.
  const status = () => hub.targets.nodes.get(1)?.status ?? targetStatus();
  const sensors = () => ({
    status: status(),
    hall: { valid: true, state: 2, adc: 3080 },
    readAt: instantFromMs(Date.now()),
  });
  // An implementation instead of a fixed value: every reading gets its own `readAt` and the status
  // of that moment.
  hub.targets.settings.readTargetSensors.mockImplementation(async () => sensors());
  hub.targets.settings.readTargetSettings.mockImplementation(async () => ({
    configuration,
    hallCalibration: calibration,
    sensors: sensors(),
  }));
  hub.targets.settings.readTargetLifetimeStatistics.mockResolvedValue({ completedCycles: 123_456 });
  return hub;
}
