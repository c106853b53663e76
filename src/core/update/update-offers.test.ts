/*
 * Drives the offers through a real update controller with a fake server and a scripted operator.
 * The test moves from a running game to a free moment and then to a newer build, and counts how
 * often the operator is asked and told of a failure. Published build, game and delivery are
 * variables read through callbacks, so changing them affects the next step.
 */
import { expect, it, vi } from 'vitest';
import { utf8 } from '@/core/bytes';
import { createMemoryPlatform } from '@/platform/sim/memory';
import { UpdateOffers } from './update-offers';

/** The update server names this build as the present one. */
function publishedBuild(build: () => number) {
  // Built anew for each request, so raising the build publishes a new release.
  const catalog = () => {
    const link = `${__UPDATE_ORIGIN__}/programm_update/app/range/console.apk`;
    const versions = [{ version: '2.0', build_number: build(), link }];
    return [{ app_id: 'kelo_range', last_version: '2.0', versions }];
  };
  return { send: async () => ({ status: 200, headers: new Map(), body: utf8(JSON.stringify(catalog())) }) };
}

it('each newer build is offered once, and never beside a game', async () => {
  let build = 1_000_001;
  const platform = createMemoryPlatform({ http: publishedBuild(() => build), links: { open: async () => false } });
  // The operator declines the first build and accepts the second; since opening links gives false
  // here, only the second leads to a failure notice.
  const question = { ask: vi.fn(async () => build === 1_000_002), tellFailure: vi.fn() };
  const offers = new UpdateOffers(platform, question);
  let hasGame = true;
  let isDelivered = true;
  offers.askWhen(
    () => !hasGame,
    async () => isDelivered,
  );
  // The release is found, but a game is on, so it is held back without being marked as offered.
  await offers.updates.check({ force: true });
  expect(question.ask).not.toHaveBeenCalled();

  hasGame = false;
  offers.consider();
  // Finding the same build again notifies the offers once more, yet the question stays at one.
  await offers.updates.check({ force: true });
  expect(question.ask).toHaveBeenCalledTimes(1);
  expect(question.ask).toHaveBeenLastCalledWith(expect.objectContaining({ hasWaitingGames: false }));
  expect(question.tellFailure).not.toHaveBeenCalled();

  build = 1_000_002;
  isDelivered = false;
  await offers.updates.check({ force: true });
  // The check does not wait for the offer it sets off, hence the polling.
  await expect.poll(() => question.ask.mock.calls).toHaveLength(2);
  expect(question.ask).toHaveBeenLastCalledWith(expect.objectContaining({ hasWaitingGames: true }));
  await expect.poll(() => question.tellFailure.mock.calls).toHaveLength(1);
  offers.dispose();
});
