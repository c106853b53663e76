import { Fields, resolutionFamily } from '@/core/json';
import { presentValue, record } from '@/core/record';

/** Why the server keeps a board out of games. */
export class RangeDeviceReadinessReason extends record({ code: presentValue, message: presentValue }) {
  static fromJson(json: unknown): RangeDeviceReadinessReason {
    const fields = new Fields(json, resolutionFamily, 'reasons');
    return new RangeDeviceReadinessReason({ code: fields.text('code'), message: fields.text('message') });
  }

  toJson() {
    return { code: this.code, message: this.message };
  }
}

/** The console plays with every type of board, so this reason never keeps one out. */
const ignoredReason = 'unsupported_device_type';

/** Whether a board may take part in a game. */
export class RangeDeviceGameReadiness {
  readonly ready: boolean;
  readonly reasons: readonly RangeDeviceReadinessReason[];

  private constructor(ready: boolean, reasons: readonly RangeDeviceReadinessReason[]) {
    this.ready = ready;
    this.reasons = reasons;
  }

  static fromJson(json: unknown): RangeDeviceGameReadiness {
    const fields = new Fields(json, resolutionFamily, 'game_readiness');
    const ready = fields.flag('ready');
    const given = fields.listOpt('reasons', (reason) => RangeDeviceReadinessReason.fromJson(reason.json)) ?? [];
    const kept = given.filter((reason) => reason.code !== ignoredReason);
    return new RangeDeviceGameReadiness(ready || (given.length > 0 && kept.length === 0), kept);
  }

  /** Of a server that sends only the flag. */
  static fromLegacy(ready: boolean): RangeDeviceGameReadiness {
    return new RangeDeviceGameReadiness(ready, []);
  }

  get firstMessage(): string | undefined {
    return this.reasons[0]?.message;
  }

  toJson() {
    return { ready: this.ready, reasons: this.reasons.map((reason) => reason.toJson()) };
  }
}
