import { ChangeNotifier } from '@/core/state';
import type { RangeDeviceResolution } from '@/features/range/domain';

/** The notices about foreign boards that the operator does not want to see again before the next start. */
class HiddenNotices extends ChangeNotifier {
  private readonly hidden = new Set<string>();

  has(resolution: RangeDeviceResolution): boolean {
    return this.hidden.has(noticeOf(resolution));
  }

  add(resolution: RangeDeviceResolution): void {
    this.hidden.add(noticeOf(resolution));
    this.notify();
  }
}

/** Once the board has come into other hands, that is news. */
function noticeOf({ serialNumber, binding }: RangeDeviceResolution): string {
  return `${binding.state} ${serialNumber}`;
}

/** It outlives the list, which goes with every change of the location. */
export const hiddenNotices = new HiddenNotices();
