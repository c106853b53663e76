import { test as base, expect, type Locator, type Page } from '@playwright/test';
import type { BoardState } from '../simulator/boards/control.ts';
import type { HubState } from '../simulator/hub/control.ts';

export const password = 'range-dev-2025';

interface Letter {
  readonly kind: string;
  readonly address: string;
  readonly token: string;
  readonly link?: string;
}

/** The simulated range of one test, as somebody sees it who stands in it. */
export class Range {
  private readonly page: Page;
  private readonly world: string;
  private readonly origin: string;

  constructor(page: Page, world: string, origin: string) {
    this.page = page;
    this.world = world;
    this.origin = origin;
  }

  /** The same range before another page. */
  at(page: Page): Range {
    return new Range(page, this.world, this.origin);
  }

  /** `radio`: the simulated one of the range, unless it is the browser's own. */
  async openConsole(radio?: 'browser'): Promise<void> {
    await this.page.goto(`${this.origin}/?world=${this.world}${radio ? `&radio=${radio}` : ''}`);
  }

  async signIn(name: string, secret = password): Promise<void> {
    await this.page.getByTestId('login-field').fill(`${name}@range.test`);
    await this.page.getByTestId('password-field').fill(secret);
    await this.page.getByTestId('login-submit').click();
  }

  async play(switches: object): Promise<void> {
    await this.control('POST', 'switches', switches);
  }

  /** Fires, or turns anything else that a person could turn on the board, and looks at it: "PLX-0001" is number 1. */
  async board(number: number, change: object = {}): Promise<BoardState> {
    return this.control('POST', `boards/PLX-000${number}`, change);
  }

  /** Turns anything that a person could turn on the location's hub. */
  async hub(change: object): Promise<void> {
    await this.control('POST', 'hubs/KTH-0001', change);
  }

  /** The same on a target behind it. Where none has the address 0 a board fresh from the factory is connected. */
  async target(address: number, change: object): Promise<void> {
    await this.control('POST', `hubs/KTH-0001/targets/${address}`, change);
  }

  async hubs(): Promise<readonly HubState[]> {
    return (await this.control('GET', 'hubs')).hubs;
  }

  /** Whoever stands in the range hears its devices there. */
  get radioUrl(): string {
    return `${this.origin.replace('http', 'ws')}/__range/radio?world=${this.world}`;
  }

  /** All eight boards belong to the location, each on the lane of its number. */
  async equip(locationId: string): Promise<void> {
    await this.control('POST', 'equip', { location_id: locationId });
  }

  /** Games have been played on each of these days, from the morning to the evening. */
  async playBusyDays(locationId: string, from: Date, to: Date, gamesPerDay: number): Promise<void> {
    const days = { from: from.toISOString(), to: to.toISOString() };
    await this.control('POST', 'busy-days', { location_id: locationId, games_per_day: gamesPerDay, ...days });
  }

  async confirmEmail(email: string): Promise<void> {
    await this.control('POST', 'confirm', { email });
  }

  async lastLetterTo(address: string): Promise<Letter> {
    const { mail } = await this.control('GET', 'mail');
    const letter = (mail as Letter[]).findLast((entry) => entry.address === address);
    if (!letter) throw new Error(`No letter to ${address}.`);
    return letter;
  }

  private async control(method: 'GET' | 'POST', name: string, data?: object) {
    const headers = { 'x-range-world': this.world };
    const answer = await this.page.request.fetch(`/__range/${name}`, { method, headers, data });
    expect(answer.ok()).toBe(true);
    return answer.json();
  }
}

/** The board on this lane, in the list of the tab "Управление". */
export function card(page: Page, lane: number): Locator {
  return page.getByTestId(/^device-card-/).filter({ hasText: `РУБЕЖ ${lane}` });
}

/** Cards that have just moved, and buttons that have just changed their meaning, ignore a finger. */
async function atRest(button: Locator): Promise<void> {
  await expect(button).toBeEnabled({ timeout: 15_000 });
  const place = async () => JSON.stringify(await button.boundingBox());
  let before: string;
  do {
    before = await place();
    await button.page().waitForTimeout(800);
  } while ((await place()) !== before);
}

/** Of a game button, or of any other: also of one that lies where a sheet has just opened or closed. */
export async function tap(button: Locator): Promise<void> {
  await atRest(button);
  const press = await button.evaluateHandle((element) => {
    const times = { downAt: 0, ms: 0 };
    const note = (event: Event) => {
      if (event.type === 'click') times.ms = event.timeStamp - times.downAt;
      else times.downAt = event.timeStamp;
    };
    for (const type of ['pointerdown', 'click']) element.addEventListener(type, note, { capture: true, once: true });
    const mayBeHeld = ['start-game-button', 'stop-game-button'].includes(element.getAttribute('data-testid') ?? '');
    return { times, mayBeHeld };
  });
  await button.click();
  // On a busy machine the finger may leave so late that the button takes it for a hold that was given up.
  if (await press.evaluate(({ times, mayBeHeld }) => mayBeHeld && times.ms >= 300)) await tap(button);
}

/** A long press. */
export async function hold(button: Locator): Promise<void> {
  await atRest(button);
  await button.hover();
  const { mouse } = button.page();
  await mouse.down();
  await button.page().waitForTimeout(800);
  await mouse.up();
}

/** Every test has a range of its own. */
export const test = base.extend<{ range: Range }>({
  range: async ({ page, baseURL }, use, { testId }) => use(new Range(page, `${testId}-${Date.now()}`, baseURL ?? '')),
});

export { expect };
