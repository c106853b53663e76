import { expect, it } from 'vitest';
import { messageOf } from '@/core/errors';
import { ConnectTurns } from './connect-turns';

it('a connect that waits for its turn is over as soon as its device is hung up', async () => {
  const turns = new ConnectTurns();
  const opened: string[] = [];
  let end = () => {};
  const call = new Promise<void>((resolve) => {
    end = resolve;
  });
  const absent = turns.take({}, () => call);
  const hub = {};
  const waiting = turns.take(hub, async () => void opened.push('hub')).catch(messageOf);
  const gun = turns.take({}, async () => void opened.push('gun'));
  turns.callOff(hub);
  expect(await waiting).toBe('The connect was called off.');
  end();
  await Promise.all([absent, gun]);
  expect(opened).toEqual(['gun']);
});
