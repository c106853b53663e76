import { vi } from 'vitest';
import { sleep } from '@/core/async';
import type { RadioAir } from '../radio-air';
import { SimCentral } from '../sim-central';

const listeningMs = 300;

/** A tablet's radio that has been listening for a moment: it connects only to what it has heard. */
export async function listeningRadio(air: RadioAir, maxLinks?: number): Promise<SimCentral> {
  const radio = new SimCentral(air, maxLinks);
  await radio.startScan();
  if (vi.isFakeTimers()) await vi.advanceTimersByTimeAsync(listeningMs);
  else await sleep(listeningMs);
  return radio;
}
