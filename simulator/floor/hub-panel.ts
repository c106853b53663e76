/*
 * Shows one hub with a tile for each of its targets, and turns presses into requests. A press on a
 * tile goes up through the callbacks to `shootAt`, which fires the chosen board's weapon or, with
 * nobody chosen, lets the target be hit directly. Hub and target edits go through `change`, which
 * draws nothing itself: the next polled state reaches `show`, which updates the controls and
 * passes each target to its tile.
 */
import type { BoardState } from '../boards/control';
import type { HubState, TargetState } from '../hub/control';
import { button, choice, element, faultsFold, type Input, toggle } from './dom';
import { linkOf } from './link-state';
import { ask } from './requests';

const positions: Readonly<Record<TargetState['position'], string>> = {
  raised: 'стоит',
  lowered: 'лежит',
  moving: 'движется',
};

/** The target hub with its targets: whoever presses on a target shoots at it with the chosen weapon. */
export class HubPanel {
  readonly root = element('article', 'hub');
  private readonly serial: string;
  private readonly title = element('h2');
  private readonly link = element('span', 'link');
  private readonly make = element('p', 'make');
  private readonly targets = element('div', 'targets');
  private readonly weapon: HTMLSelectElement = element('select');
  /**
   * Pairs of a state field and its control, so that `show` can feed them all in one loop.
   * `Input<never>` lets boolean and numeric controls share the list; in return the compiler no
   * longer checks that a control fits its field, so a new pair has to be matched by hand.
   */
  private readonly inputs: readonly (readonly [keyof HubState, Input<never>])[];
  /**
   * Keyed by uid and not by address, so that a tile stays with its target when the address
   * changes.
   */
  private readonly tiles = new Map<string, TargetTile>();
  private shown = '';

  constructor(serial: string) {
    this.serial = serial;
    const flag = (label: string, name: keyof HubState) =>
      [name, toggle(label, (on) => this.change({ [name]: on })) as Input<never>] as const;
    const delays = choice(
      'Ответы',
      [
        [0, 'сразу'],
        [1000, 'через 1 с'],
        [9000, 'не вовремя'],
      ],
      (answerDelayMs) => this.change({ answerDelayMs }),
    );
    // Power and reach are kept apart from `faults` because they stand in the open, while the
    // others go into the fold. All of them still join `inputs` to be updated.
    const power = flag('Питание', 'power');
    const reach = flag('В зоне связи', 'inRange');
    const faults = [
      flag('Не принимает соединений', 'notConnectable'),
      flag('Ключ сопряжения в планшете', 'phoneBond'),
      flag('Ключ сопряжения в хабе', 'hubBond'),
      flag('Новая прошивка не запускается', 'rollsBack'),
      ['answerDelayMs', delays as Input<never>] as const,
    ];
    this.inputs = [power, reach, ...faults];
    const act = (label: string, what: object) => button(label, 'small', () => this.change(what));
    this.root.dataset.serial = serial;
    this.root.append(
      element('header', '', this.title, this.link),
      this.make,
      this.targets,
      element('label', 'choice', 'Стреляет', this.weapon),
      element('div', 'switches', power[1].root, reach[1].root),
      faultsFold(
        [
          act('Перезапустить', { reboot: true }),
          act('Оборвать связь', { dropLink: true }),
          act('Потерять ответ', { loseResults: 1 }),
          act('Исказить ответ', { spoilResults: 1 }),
          button('Новая мишень', 'small', () => this.changeTarget(0, { power: true })),
        ],
        faults.map(([, input]) => input.root),
      ),
    );
  }

  show(state: HubState, boards: readonly BoardState[]): void {
    // Comes before the comparison below, because the boards may change while the hub's own state
    // stays the same.
    this.offerWeapons(boards);
    const text = JSON.stringify(state);
    if (text === this.shown) return;
    this.shown = text;
    const [link, linkText] = linkOf(state);
    this.root.dataset.link = link;
    this.title.textContent = state.name;
    this.link.textContent = linkText;
    this.make.textContent = `${state.serial} · ${state.firmwareVersion}`;
    // The cast follows from `Input<never>`: a toggle gets a boolean here and `delays` a number, as
    // paired in the constructor.
    for (const [name, input] of this.inputs) input.show(state[name] as never);
    for (const target of state.targets) this.tileOf(target.uid).show(target);
  }

  private offerWeapons(boards: readonly BoardState[]): void {
    // The list holds one entry more than there are boards, for "nobody": 3 boards make 4 options.
    // Rebuilding only when the count differs keeps the user's choice through the polling, since a
    // rebuild selects anew.
    if (this.weapon.options.length === boards.length + 1) return;
    const options = boards.map(({ name, serial }) => new Option(name, serial));
    this.weapon.replaceChildren(new Option('никто, мишень падает сама', ''), ...options);
    // Entry 0 is "nobody", so entry 1 is the first board.
    this.weapon.selectedIndex = 1;
  }

  /**
   * Creates the tile at the first sight of a uid. The tile passes its current address with each
   * call, so these callbacks need not know which target they serve.
   */
  private tileOf(uid: string): TargetTile {
    const known = this.tiles.get(uid);
    if (known) return known;
    const tile = new TargetTile({
      shoot: (address) => this.shootAt(address),
      change: (address, change) => this.changeTarget(address, change),
    });
    this.tiles.set(uid, tile);
    this.targets.append(tile.root);
    return tile;
  }

  /**
   * With a weapon chosen, the request goes to the board and names the target in `at`, so the board
   * can still hold the shot back. Otherwise the hit is posted to the target itself and no board
   * takes part.
   */
  private async shootAt(at: number): Promise<void> {
    if (this.weapon.value) await ask(`boards/${this.weapon.value}`, { fire: 1, at });
    else await this.changeTarget(at, { hit: true });
  }

  private async change(change: object, path = ''): Promise<void> {
    // The next look at everything sets the controls right.
    this.shown = '';
    await ask(`hubs/${this.serial}${path}`, change);
  }

  /**
   * Target 3 is reached at `hubs/<serial>/targets/3`. The button for a new target uses address 0,
   * for which the range connects a fresh target if none is there.
   */
  private changeTarget(address: number, change: object): Promise<void> {
    return this.change(change, `/targets/${address}`);
  }
}

interface TargetActions {
  shoot(address: number): Promise<void>;
  change(address: number, change: object): Promise<void>;
}

/**
 * Draws one target and reports presses on it. It sends no requests itself but calls the two
 * actions that the panel gave it.
 */
class TargetTile {
  readonly root: HTMLElement;
  private readonly flap = element('span', 'flap');
  private readonly number = element('strong');
  private readonly state = element('span', 'state');
  private readonly power: Input<boolean>;
  private readonly jam: Input<boolean>;
  /**
   * Set by `show`, which the panel calls right after creating the tile. The handlers read it at
   * the moment of the press, so a target that has been given another address is still the one that
   * is hit.
   */
  private address = 0;

  constructor({ shoot, change }: TargetActions) {
    this.power = toggle('Питание', (power) => change(this.address, { power }));
    this.jam = toggle('Заело', (jam) => change(this.address, { jam }));
    const face = button('', 'target', () => shoot(this.address));
    face.append(this.flap, this.number, this.state);
    this.root = element('div', 'tile', face, this.power.root, this.jam.root);
  }

  show({ address, position, online, place, power, jam, lit, background }: TargetState): void {
    this.address = address;
    this.root.dataset.position = position;
    this.root.dataset.online = String(online);
    this.root.dataset.address = String(address);
    // A target without a recorded place is labelled as new.
    this.number.textContent = place ?? 'новая';
    this.state.textContent = `№${address} · ${power ? positions[position] : 'без питания'}`;
    // Hands the colour to the style sheet as a custom property; an unlit target gets a transparent
    // glow whatever its background colour is.
    this.flap.style.setProperty('--glow', lit ? background : 'transparent');
    this.power.show(power);
    this.jam.show(jam);
  }
}
