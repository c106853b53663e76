import { sha256Hex } from '@/core/crypto';
import type { BoardImage } from './board-image';
import { type BoardAbilities, type BoardVariant, boardVariants } from './board-variants';

/** A place of the board's flash with what the firmware there can do. */
interface Slot {
  readonly image: BoardImage;
  readonly variant: BoardVariant;
  readonly can: BoardAbilities;
}

/** The firmware that runs, and the other one that the board keeps. */
export class BoardFirmware {
  private readonly model: string;
  private running: Slot;
  private other?: Slot;
  private chosen = false;
  private onTrial = false;

  constructor(model: string) {
    this.model = model;
    this.running = factorySlot(model, 'current');
  }

  get can(): BoardAbilities {
    return this.running.can;
  }

  get variant(): BoardVariant {
    return this.running.variant;
  }

  get images(): { readonly running: BoardImage; readonly other?: BoardImage; readonly confirmed: boolean } {
    return { running: this.running.image, other: this.other?.image, confirmed: !this.onTrial };
  }

  /** As if the board were of another age. */
  fit(variant: BoardVariant): void {
    this.running = factorySlot(this.model, variant);
    this.other = undefined;
    this.confirm();
  }

  store(image: BoardImage): void {
    const can = { ...boardVariants.current, firmwareVersion: image.version };
    this.other = { image, variant: 'current', can };
    this.chosen = false;
  }

  /** The next start tries the other one. */
  choose(): void {
    this.chosen = true;
  }

  confirm(): void {
    this.onTrial = false;
  }

  /** Each start decides: a firmware that nobody has confirmed gives way to the old one. */
  start(takesNew: boolean): void {
    const { running, other, chosen, onTrial } = this;
    this.chosen = false;
    this.onTrial = false;
    if (!other || !(onTrial || (chosen && takesNew))) return;
    this.running = other;
    this.other = running;
    this.onTrial = !onTrial;
  }
}

function factorySlot(model: string, variant: BoardVariant): Slot {
  const can = boardVariants[variant];
  const version = can.firmwareVersion;
  return { image: { model, version, hash: sha256Hex(`${model} ${version}`) }, variant, can };
}
