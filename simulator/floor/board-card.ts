/*
 * Draws one board as an article element and posts what the user does with it to `boards/<serial>`.
 * The trigger, the bursts, the switches and the fault controls all end in `change`, which hands
 * the state in the answer to `show`. The page's regular polling feeds the same `show`, so the
 * counters and labels come from a reported state and are not worked out here.
 */
import type { BoardState } from '../boards/control';
import { button, element, toggle } from './dom';
import { faultControls } from './fault-controls';
import { linkOf } from './link-state';
import { ask } from './requests';

/**
 * Display only: a counter at exactly this value is drawn as ∞, for shots and for seconds alike.
 */
const UNLIMITED = 255;
const BURST_INTERVAL_MS = 300;

/** One board with its weapon: what it shows, its trigger, and what can be done to it. */
export class BoardCard {
  readonly root: HTMLElement;
  private readonly serial: string;
  private readonly title = element('h2');
  private readonly make = element('p', 'make');
  private readonly link = element('span', 'link');
  private readonly shots = element('strong');
  private readonly seconds = element('strong');
  private readonly total = element('span', 'total');
  private readonly trigger = button('Выстрел', 'trigger', () => this.pull());
  private readonly power = toggle('Питание', (power) => this.change({ power }));
  private readonly reach = toggle('В зоне связи', (inRange) => this.change({ inRange }));
  private readonly faults = faultControls((change) => this.change(change));
  /**
   * JSON text of the state last drawn. `show` compares against it, and `change` resets it after a
   * failure so that the next state is drawn even if nothing in it differs.
   */
  private shown = '';
  private totalShots = 0;

  constructor(serial: string, key: number) {
    this.serial = serial;
    const burst = (shots: number) =>
      button(`×${shots}`, 'burst', () => this.change({ fire: shots, intervalMs: BURST_INTERVAL_MS }));
    this.root = element(
      'article',
      '',
      element('header', '', element('kbd', '', String(key)), this.title, this.link),
      this.make,
      element(
        'div',
        'counters',
        element('p', '', this.shots, 'выстрелы'),
        element('p', '', this.seconds, 'время'),
        this.total,
      ),
      element('div', 'weapon', this.trigger, burst(5), burst(20)),
      element('div', 'switches', this.power.root, this.reach.root),
      this.faults.root,
    );
    this.root.dataset.serial = serial;
  }

  /**
   * `change` has already run `show` on the answer when it resolves, so `totalShots` is fresh for
   * the comparison. An unchanged total makes the trigger shake instead of light up. A failed
   * request ends the same way, because `change` swallows the error.
   */
  async pull(): Promise<void> {
    const before = this.totalShots;
    await this.change({ fire: 1 });
    this.flash(this.totalShots === before ? 'held' : 'fired');
  }

  show(state: BoardState): void {
    const text = JSON.stringify(state);
    // The page polls every 200 ms, mostly with nothing new; equal text leaves the DOM untouched.
    if (text === this.shown) return;
    this.shown = text;
    this.totalShots = state.totalShots;
    const [link, linkText] = linkOf(state);
    this.root.dataset.link = link;
    // Needs power and both counters above zero: 3 shots with 0 seconds left is not armed. The
    // unlimited value 255 passes, being greater than 0.
    this.root.dataset.armed = String(state.power && state.shots > 0 && state.timeSeconds > 0);
    this.title.textContent = state.name;
    this.link.textContent = linkText;
    this.make.textContent = `${state.serial} · ${state.model} · ${state.firmwareVersion} · ${state.batteryPercent} %`;
    this.shots.textContent = counterText(state.shots);
    this.seconds.textContent = state.timeSeconds === UNLIMITED ? '∞' : clockText(state.timeSeconds);
    this.total.textContent = `всего ${state.totalShots.toLocaleString('ru')}`;
    this.power.show(state.power);
    this.reach.show(state.inRange);
    this.faults.show(state);
  }

  private async change(change: object): Promise<void> {
    try {
      this.show(await ask<BoardState>(`boards/${this.serial}`, change));
    } catch {
      // The next look at all boards tells that the server is gone, and sets the controls right.
      this.shown = '';
    }
  }

  private flash(kind: 'fired' | 'held'): void {
    this.trigger.animate(
      kind === 'fired'
        ? [{ filter: 'brightness(1.7)' }, { filter: 'none' }]
        : [{ translate: '-4px' }, { translate: '4px' }, { translate: '-2px' }, { translate: '0' }],
      { duration: 160 },
    );
  }
}

function counterText(value: number): string {
  return value === UNLIMITED ? '∞' : String(value);
}

/**
 * 125 seconds gives "2:05"; without the padding it would read "2:5".
 */
function clockText(seconds: number): string {
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}
