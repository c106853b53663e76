import { BoardLinkError, type PairingAccess } from '@/platform/board-connection';
import type { BleBondState } from '@/platform/ports';

type Exchange = <T>(operation: () => T, limitMs?: number) => Promise<T>;

const STATUS_VERSION = 2;
const BOARD_HOLDS_BOND = 1;
const PAIRED_IN_THIS_LINK = 2;
const ENCRYPTED = 4;

/** Pairing of one link. Phone and board each keep their keys, and each may have lost them. */
export class BoardPairing implements PairingAccess {
  private readonly bonds: { phone: boolean; board: boolean };
  private readonly exchange: Exchange;
  private pairedNow = false;
  private encrypted = false;

  constructor(bonds: { phone: boolean; board: boolean }, exchange: Exchange) {
    this.bonds = bonds;
    this.exchange = exchange;
  }

  async bondState(): Promise<BleBondState> {
    return this.bonds.phone ? 'bonded' : 'none';
  }

  createBond(): Promise<void> {
    return this.exchange(() => this.pair());
  }

  async removeBond(): Promise<void> {
    this.bonds.phone = false;
  }

  readStatus(): Promise<Uint8Array> {
    return this.exchange(() => {
      const flags =
        (this.bonds.board ? BOARD_HOLDS_BOND : 0) |
        (this.pairedNow ? PAIRED_IN_THIS_LINK : 0) |
        (this.encrypted ? ENCRYPTED : 0);
      return Uint8Array.of(STATUS_VERSION, flags);
    });
  }

  triggerSecurity(timeoutMs: number): Promise<void> {
    return this.exchange(() => this.pair(), timeoutMs);
  }

  /** The phone's system pairs by itself when neither side knows the other, and fails when only one does. */
  private pair(): void {
    const { phone, board } = this.bonds;
    if (phone !== board) throw new BoardLinkError('rejected', 'Phone and board do not share their keys.');
    if (!phone) {
      this.bonds.phone = true;
      this.bonds.board = true;
      this.pairedNow = true;
    }
    this.encrypted = true;
  }
}
