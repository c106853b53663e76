import { logFailure } from '@/core/log';
import { operatorText } from '@/core/ui';
import { TargetHubException, type TargetNode, type TargetPlacement } from '../../../hardware/domain';
import type { TargetDetails } from '../target-details';

/** Where a board hangs, as the server has to know it. */
export interface BoundTarget {
  readonly uid: Uint8Array;
  readonly address: number;
  readonly placement: TargetPlacement;
}

export type BindHardware = (target: BoundTarget) => Promise<void>;

/** First the board learns where it is, then the server; the operator may repeat the second step alone. */
export class TargetRelocation {
  private readonly details: TargetDetails;
  private readonly bindHardware: BindHardware;

  constructor(details: TargetDetails, bindHardware: BindHardware) {
    this.details = details;
    this.bindHardware = bindHardware;
  }

  async saveAddress(address: number): Promise<void> {
    const { target, readings } = this.details;
    const isWritten = await this.write(async () => {
      if (target.address !== address) await this.changeAddress(address);
      if (!target.isVerified) throw new TargetHubException('Мишень не подтвердила новый RS-485 адрес.');
    });
    const { node } = target;
    if (isWritten && node?.placement) {
      await this.bind(
        node,
        node.placement,
        'Новый RS-485 адрес сохранён в мишени, но серверная привязка не обновлена. Проверьте сеть и нажмите «Повторить».',
      );
    }
    await readings.refresh({ full: true });
  }

  async savePlacement(placement: TargetPlacement): Promise<void> {
    const { target } = this.details;
    const isThere = () => target.isVerified && target.node?.placement?.key === placement.key;
    const isWritten = await this.write(async () => {
      if (target.node?.placement?.key !== placement.key) await target.hub.setPlacement(target.address, placement);
      if (!isThere()) throw new TargetHubException('Мишень не подтвердила новое размещение.');
    });
    if (!isWritten) return;
    const { node } = target;
    if (!node || !isThere()) {
      return target.showError({ text: 'Подключение изменилось. Серверная привязка не обновлена.' });
    }
    await this.bind(
      node,
      placement,
      'Размещение сохранено в мишени, но серверная привязка не обновлена. Проверьте сеть и нажмите «Повторить».',
    );
  }

  private async changeAddress(address: number): Promise<void> {
    const { target, readings } = this.details;
    const { identity } = await target.hub.changeTargetAddress(target.address, address);
    if (identity.uidHex !== target.uid) {
      throw new TargetHubException('После смены адреса обнаружена другая мишень.');
    }
    target.moveTo(address);
    readings.forgetSensors();
  }

  private write(work: () => Promise<void>): Promise<boolean> {
    return this.details.target.perform(work, { configure: true });
  }

  private async bind({ identity }: TargetNode, placement: TargetPlacement, failure: string): Promise<void> {
    const binding = { uid: identity.uid.slice(), address: identity.address, placement };
    const send = async () => {
      try {
        await this.bindHardware(binding);
      } catch (error) {
        logFailure('tell the server where a target hangs', error);
        // A place that the server does not have is no matter of the network.
        throw new TargetHubException(`${failure} ${operatorText(error, '')}`.trim());
      }
    };
    await this.details.target.perform(send, { configure: true, retrySafe: true });
  }
}
