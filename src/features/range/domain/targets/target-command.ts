/*
 * Builds a command for one target and writes it as request JSON. The constructor treats
 * `backgroundRgb` apart, since it needs a colour in its payload; other types pass their payload on
 * unchanged to the record's checks. `toJson` turns the type into its wire word and leaves out an
 * empty payload.
 */
import { ArgumentError } from '@/core/errors';
import { wireEnum } from '@/core/json';
import { clientId, kept, rawId, record, rgbColor, withDefault } from '@/core/record';
import { payload, type TargetPayload, unlessEmpty } from './target-hit';

export type TargetCommandType =
  | 'raise'
  | 'lower'
  | 'targetLightOn'
  | 'targetLightOff'
  | 'backgroundRgb'
  | 'sensorEnable'
  | 'sensorDisable'
  | 'resetHitSensor';
export const TargetCommandType = wireEnum<TargetCommandType>('Unknown target command type: ', {
  raise: 'raise',
  lower: 'lower',
  targetLightOn: 'target_light_on',
  targetLightOff: 'target_light_off',
  backgroundRgb: 'background_rgb',
  sensorEnable: 'sensor_enable',
  sensorDisable: 'sensor_disable',
  resetHitSensor: 'reset_hit_sensor',
});

const command = {
  clientRequestId: clientId,
  targetId: rawId,
  type: kept<TargetCommandType>(),
  payload: withDefault(payload, {}),
};

/** A command that the server passes on to a target of its structure. */
export class TargetCommand extends record(command) {
  constructor(init: { clientRequestId: string; targetId: string; type: TargetCommandType; payload?: TargetPayload }) {
    // The colour is settled before `super`, because the record freezes its payload.
    super({ ...init, payload: init.type === 'backgroundRgb' ? withColor(init.payload) : init.payload });
  }

  toJson() {
    return {
      client_request_id: this.clientRequestId,
      target_id: this.targetId,
      type: TargetCommandType.toWire(this.type),
      payload: unlessEmpty(this.payload),
    };
  }
}

/**
 * The default lets a missing payload fail with the same message as a payload without a colour.
 */
function withColor(payload: TargetPayload = {}): TargetPayload {
  const { color } = payload;
  if (typeof color !== 'string') throw new ArgumentError('is required for background_rgb', 'payload.color', color);
  // A new object, so the caller's payload keeps its own spelling: '#ff00aa' is sent as '#FF00AA'.
  return { ...payload, color: rgbColor(color) };
}
