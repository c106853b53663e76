import type { SimGameMode } from './game-records';

/** Every organisation has these; nothing in the console edits them. */
export const gameModes: readonly SimGameMode[] = [
  {
    id: 'gm_20',
    name: '20 выстрелов',
    shotLimit: 20,
    finishRule: 'first_limit',
    countdownMs: 3000,
    price: { amountMinor: 50_000, currency: 'RUB' },
  },
  {
    id: 'gm_60',
    name: 'Минута',
    timeLimitMs: 60_000,
    finishRule: 'first_limit',
    countdownMs: 3000,
    price: { amountMinor: 40_000, currency: 'RUB' },
  },
  {
    id: 'gm_free',
    name: 'Свободная',
    description: 'Без ограничений, до остановки оператором.',
    finishRule: 'manual',
    countdownMs: 0,
    price: { amountMinor: 0, currency: 'RUB' },
  },
];
