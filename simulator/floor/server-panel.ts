import type { Switches } from '../server/switches';
import { toggle } from './dom';
import { ask, repeat } from './requests';

const SLOW_MS = 3000;

/** Brings a storm, cuts the range server off or slows it down, and decides what the shots hit. */
export function showServer(panel: HTMLElement): void {
  const storm = toggle('Шторм: медленные ответы, обрывы связи, отказы записи', (on) =>
    set({ weather: on ? 'storm' : null }),
  );
  const outage = toggle('Нет связи с сервером', (on) => set({ outage: on || null }));
  const slow = toggle('Ответы через 3 секунды', (on) => set({ delay: on ? { '*': SLOW_MS } : null }));
  const hits = toggle('Каждый выстрел попадает в мишень', (on) => set({ hits: on || null }));
  panel.append(storm.root, outage.root, slow.root, hits.root);

  const set = async (change: object) => {
    const { switches } = await ask<{ switches: Switches }>('switches', change);
    storm.show(switches.weather === 'storm');
    outage.show(switches.outage === true);
    slow.show(switches.delay?.['*'] !== undefined);
    hits.show(switches.hits === true);
  };
  // Tests and resets change them too.
  repeat(2000, () => set({}));
}
