import { expect } from 'vitest';
import type { GameTablet } from './game-tablet';
import { requireWhatWasSold, type WatchedWeapon } from './random-play';

/** What was sold and shot in one evening, kept beside the console, and what may be missing through no fault of it. */
export class EveningBooks {
  private readonly console_: GameTablet;
  private readonly weapons: ReadonlyMap<number, WatchedWeapon>;
  private readonly gamesBefore: ReadonlySet<string>;
  /** By title. */
  private readonly prices = new Map<string, number>();
  private readonly stopsOfAll: number[] = [];
  /** By board, at most: shots that it has forgotten before anybody read them. */
  private readonly mayBeLost = new Map<number, number>();
  /** By board, at most: shots beyond those that are on record as sold. */
  private readonly mayBeGiven = new Map<number, number>();

  constructor(console_: GameTablet, weapons: ReadonlyMap<number, WatchedWeapon>) {
    this.console_ = console_;
    this.weapons = weapons;
    this.gamesBefore = new Set(console_.gamesOnServer.map(({ id }) => id));
  }

  get soldGames(): number {
    return this.prices.size;
  }

  sell(title: string, priceAmountMinor: number): void {
    this.prices.set(title, priceAmountMinor);
  }

  stopAll(): void {
    this.stopsOfAll.push(Date.now());
  }

  mayLose(number: number, shots: number): void {
    this.mayBeLost.set(number, (this.mayBeLost.get(number) ?? 0) + shots);
  }

  mayGive(number: number, shots: number): void {
    this.mayBeGiven.set(number, (this.mayBeGiven.get(number) ?? 0) + shots);
  }

  /** Fails unless the server has every game once, with its price, its shots and no others. */
  requireTrue(): void {
    const games = this.console_.gamesOnServer.filter(({ id }) => !this.gamesBefore.has(id));
    expect(games.filter(({ status }) => status !== 'finished' && status !== 'cancelled')).toEqual([]);
    const sold = games.filter(({ title }) => title !== undefined);
    expect(new Set(sold.map(({ title }) => title)).size, 'games sold twice').toBe(sold.length);
    for (const { title, price } of sold) expect(price?.amountMinor, title).toBe(this.prices.get(String(title)));

    const { shots } = this.console_.tablet.world;
    const of = (counted: ReadonlyMap<number, number>) => (device: string) => counted.get(Number(device.slice(-1))) ?? 0;
    const isStopped = ({ startedAt = 0, endedAt = 0 }) =>
      this.stopsOfAll.some((at) => startedAt <= at + 1000 && at <= endedAt);
    requireWhatWasSold(
      games.filter((game) => !isStopped(game)),
      shots,
      { lost: of(this.mayBeLost), given: of(this.mayBeGiven) },
    );
    const deviceOf = new Map(games.flatMap(({ lanes }) => lanes.map(({ id, deviceId }) => [id, deviceId])));
    for (const [number, { fired, readable }] of this.weapons) {
      const onServer = shots.filter(({ laneId }) => deviceOf.get(laneId) === `dev_${number}`).length;
      const text = `shots of board ${number} on the server: ${onServer} of ${readable} (${fired} fired)`;
      expect(onServer, text).toBeLessThanOrEqual(fired);
      expect(onServer, text).toBeGreaterThanOrEqual(readable - (this.mayBeLost.get(number) ?? 0));
    }
  }
}
