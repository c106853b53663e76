/*
 * Carries out a change of address or placement as two separate operations on the opened target: a
 * write that must be confirmed by the board, then a report to the server. The target runs one
 * operation at a time, so the report starts only after the write has ended. Each outcome arrives
 * as a boolean, because the target itself catches and shows the errors.
 */
import type { UntoldPlaces } from '../../../application/untold-places';
import { TargetHubException, type TargetPlacement } from '../../../hardware/domain';
import { untoldReason } from '../../target-error-text';
import type { TargetDetails } from '../target-details';

/** Takes care that the server learns where boards hang. */
export type PlaceReports = Pick<UntoldPlaces, 'note' | 'told' | 'isUntold'>;

/** First the board learns where it is, then the server; the operator may repeat the second step alone. */
export class TargetRelocation {
  private readonly details: TargetDetails;
  private readonly places: PlaceReports;

  constructor(details: TargetDetails, places: PlaceReports) {
    this.details = details;
    this.places = places;
  }

  async saveAddress(address: number): Promise<void> {
    const { target, readings } = this.details;
    const isWritten = await this.write(async () => {
      if (target.address !== address) await this.changeAddress(address);
      else await this.noteAnew();
      // The check looks the board up at its new address, since the move has been recorded by now.
      if (!target.isVerified) throw new TargetHubException('Мишень не подтвердила новый RS-485 адрес.');
    });
    // A board without a placement has nothing to report to the server.
    if (isWritten && target.node?.placement) {
      await this.tell('Новый RS-485 адрес сохранён в мишени, но серверная привязка не обновлена.');
    }
    // Runs after a failed write as well.
    await readings.refresh({ full: true });
  }

  async savePlacement(placement: TargetPlacement): Promise<void> {
    const { target } = this.details;
    // A function and not a value, because it is asked once inside the write and again after it.
    const isThere = () => target.isVerified && target.node?.placement?.key === placement.key;
    const isWritten = await this.write(async () => {
      // Placements are compared by key, so an equal one is not sent to the board a second time.
      if (target.node?.placement?.key !== placement.key)
        await target.hub.places.setPlacement(target.address, placement);
      else await this.noteAnew();
      if (!isThere()) throw new TargetHubException('Мишень не подтвердила новое размещение.');
    });
    // The target already shows why the write failed.
    if (!isWritten) return;
    if (!isThere()) return target.showError({ text: 'Подключение изменилось. Серверная привязка не обновлена.' });
    await this.tell('Размещение сохранено в мишени, но серверная привязка не обновлена.');
  }

  /** Nothing is written to the board, but who asks for it wants the server to agree. */
  private async noteAnew(): Promise<void> {
    const { uid, node } = this.details.target;
    if (uid && node) await this.places.note({ uid, address: node.identity.address, placement: node.placement });
  }

  private async changeAddress(address: number): Promise<void> {
    const { target, readings } = this.details;
    const { identity } = await target.hub.places.addresses.changeTargetAddress(target.address, address);
    // Compared before the move is recorded, so that another board's address is not taken over as
    // this target's.
    if (identity.uidHex !== target.uid) {
      throw new TargetHubException('После смены адреса обнаружена другая мишень.');
    }
    // Going from 5 to 9, the target looks up its node at 5 until this call; the verification that
    // follows needs 9.
    target.moveTo(address);
    readings.forgetSensors();
  }

  private write(work: () => Promise<void>): Promise<boolean> {
    return this.details.target.perform(work, { configure: true });
  }

  /** It is told also when this sheet is closed meanwhile. */
  private async tell(failure: string): Promise<void> {
    const { target } = this.details;
    const { uid = '' } = target;
    const send = async () => {
      try {
        await this.places.told(uid);
      } catch (error) {
        // The wrapped text tells the operator that the board did save the change and only the
        // server's part failed.
        throw new TargetHubException(`${failure} ${untoldReason(error)}`);
      }
    };
    // Once the place is no longer untold, the target stops showing this error.
    const isStillTrue = () => this.places.isUntold(uid);
    // A retry repeats only the report and never the write to the board. It is offered only while
    // the hub session is the one in which the report failed.
    await target.perform(send, { configure: true, retrySafe: true, isStillTrue });
  }
}
