/*
 * Checks that erasing an account removes its keys and files, spares those of others, and refuses a
 * malformed user id before it reads anything. The tests run on a simulated platform and look at
 * what is left in its secure store and files.
 */
import { expect, it } from 'vitest';
import { createMemoryPlatform } from '@/platform/sim/memory';
import { OfflineTablet } from '../testing/offline-tablet';
import { RangeAccountDataEraser } from './deleted-account-eraser';

const grant = (id: string) => `kelo.range.offline_grant.v1.${id}`;
const tokenOf = (sub: string, padding = '') =>
  `e30.${Buffer.from(JSON.stringify({ sub, padding })).toString('base64url')}.e30`;

it('leaves nothing of the account but the name of the installation', async () => {
  const range = await OfflineTablet.ready();
  const { platform } = range.tablet;
  // None of these may be erased: one names another user, one names this user but is longer than
  // the eraser reads, and one has claims that cannot be decoded.
  const others = [
    [grant('ofg_other'), tokenOf('usr_other')],
    [grant('ofg_long'), tokenOf('usr_operator', 'x'.repeat(16_384))],
    [grant('ofg_damaged'), 'a.b.c'],
  ] as const;
  // "ofg_old" is short enough to read, so its subject gives it away.
  for (const [key, value] of [...others, [grant('ofg_old'), tokenOf('usr_operator')] as const]) {
    await platform.secure.write(key, value);
  }
  await range.running();
  await range.coordinator.close();
  await (await platform.sqlite.open('kelo_outbox_usr_operator.sqlite')).close();
  const eraser = new RangeAccountDataEraser(platform);
  await eraser.erase('usr_operator');
  // A second run finds neither keys nor files and must still succeed.
  await eraser.erase('usr_operator');

  expect([...platform.secure.entries.keys()].sort()).toEqual(
    [...others.map(([key]) => key), 'kelo.range.offline_installation.v1'].sort(),
  );
  for (const kind of ['offline', 'outbox']) {
    expect(await platform.sqlite.exists(`kelo_${kind}_usr_operator.sqlite`)).toBe(false);
  }
});

it('leaves the session of somebody else, and one that cannot be read', async () => {
  const platform = createMemoryPlatform();
  // Somebody else's session, JSON that is cut off, and JSON that is no object.
  for (const session of ['{"user":{"id":"usr_2"}}', '{', '[]']) {
    await platform.secure.write('kelo.range.session.v1', session);
    await new RangeAccountDataEraser(platform).erase('usr_1');
    expect(platform.secure.entries.size).toBe(1);
  }
});

it.each(['a'.repeat(129), 'usr.1', ''])('touches nothing for the user id "%s"', async (userId) => {
  const platform = createMemoryPlatform();
  // Reading secure storage would reject with "touched", so the expected error proves that the id
  // is checked first.
  platform.secure.readAll = () => Promise.reject(new Error('touched'));
  await expect(new RangeAccountDataEraser(platform).erase(userId)).rejects.toMatchObject({
    argument: 'userId',
    value: '<redacted>',
  });
});
