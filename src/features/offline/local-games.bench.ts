/*
 * Compares recording shots through the coordinator with bare inserts into a SQLite table, which
 * serve as the yardstick. The tablet, the running game and the raw database are set up once,
 * before the benches, and shared by them, so the stored shots pile up from one iteration to the
 * next.
 */
import { bench, describe } from 'vitest';
import type { ShotEvent } from '@/features/range/domain';
import { OfflineTablet } from './testing/offline-tablet';

const range = await OfflineTablet.ready();
const game = await range.running();
const raw = await range.tablet.platform.sqlite.open('raw.sqlite', {
  version: 1,
  migrate: async (tx) => {
    await tx.run(
      'CREATE TABLE shots (id TEXT PRIMARY KEY, lane TEXT, shot_index INTEGER, json TEXT, UNIQUE (lane, shot_index))',
    );
  },
});
/**
 * Never reset, since the raw table rejects a second shot with the same lane and index.
 */
let shots = 0;

/** With the telemetry that a board sends along. */
function nextShot(): ShotEvent {
  shots += 1;
  return range.shot(game, shots, {
    deviceId: 'dev_1',
    triggerMs: 12.5,
    motorOnMs: 31.2,
    motorOffMs: 80.1,
    cycleMs: 141.9,
    payload: { source_device_identity: 'PLX-0001', session: 'f'.repeat(160), ticks: '184467440737095516' },
  });
}

function insertRaw(): Promise<unknown> {
  const shot = nextShot();
  const row = [shot.clientEventId, shot.gameLaneId, shot.shotIndex, JSON.stringify(shot.toJson())];
  return raw.run('INSERT INTO shots VALUES (?, ?, ?, ?)', row);
}

const record = () => range.coordinator.appendShot({ gameId: game.game.id, event: nextShot() });

describe('recording 100 shots', () => {
  bench('raw inserts, one after another', async () => {
    for (let shot = 0; shot < 100; shot += 1) await insertRaw();
  });

  bench('shots of a local game, one after another', async () => {
    for (let shot = 0; shot < 100; shot += 1) await record();
  });

  bench('shots of a local game, as they come from eight boards', async () => {
    // Eight calls start together and are awaited as one volley. Steps of 8 from 0 to 96 make 13
    // volleys, or 104 shots.
    for (let volley = 0; volley < 100; volley += 8) await Promise.all(Array.from({ length: 8 }, record));
  });
});
