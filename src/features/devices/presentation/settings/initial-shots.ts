import { unlimited } from '@/features/devices/domain';

export type InitialShotsMode = 'blocked' | 'unlimited' | 'limited';

/** What the operator chooses; the count stays while another mode is looked at. */
interface InitialShotsChoice {
  readonly mode: InitialShotsMode;
  readonly count: string;
}

const usualCount = '20';

export function choiceOf(value: number): InitialShotsChoice {
  if (value === 0) return { mode: 'blocked', count: usualCount };
  return value === unlimited ? { mode: 'unlimited', count: usualCount } : { mode: 'limited', count: String(value) };
}

/** The setting as the board keeps it; nothing for a count that it cannot keep. */
export function initialShotsOf({ mode, count }: InitialShotsChoice): number | undefined {
  if (mode === 'blocked') return 0;
  if (mode === 'unlimited') return unlimited;
  const shots = Number(count);
  return shots >= 1 && shots < unlimited ? shots : undefined;
}
