/*
 * Turns the binding of a target into what the structure grid shows and says of it. positionState
 * reduces the board's report to a few flags, and the spoken label is put together from these
 * flags, whereas the tooltip depends on the binding state alone and adds the board's address where
 * one is matched. The functions are pure and keep nothing between calls.
 */
import type { RangeTarget } from '@/features/range/domain';
import type { TargetLighting, TargetOperation } from '@/platform/hub-wire';
import type { TargetStructureBinding } from '../../domain/structure-binding';
import type { TargetNode } from '../../hardware/domain';

/**
 * Operations that count as movement even while the motor is not reported as enabled.
 */
const movements: readonly TargetOperation[] = [
  'raise',
  'lower',
  'cycle',
  'hallAutoCalibration',
  'motorTuning',
  'motorSpeedCalibration',
];

/** What the structure shows of one target, from what the hub knows of the board that hangs there. */
interface PositionState {
  readonly node: TargetNode | undefined;
  readonly isOnline: boolean;
  /** Last known, also of a target that is not online. */
  readonly isRaised: boolean | undefined;
  readonly isMoving: boolean;
  readonly hasFault: boolean;
  /** Known only while the target is online. */
  readonly lighting: TargetLighting | undefined;
}

/**
 * Without a board every flag is false and the rest undefined. For a board that is offline only the
 * last position survives; movement, fault and lighting are dropped, as an old report says nothing
 * about them now.
 */
export function positionState({ localControlTarget: node }: TargetStructureBinding): PositionState {
  const isOnline = node?.online === true;
  const status = node?.status;
  return {
    node,
    isOnline,
    isRaised: status?.raised,
    isMoving: isOnline && !!status && (status.motorEnabled || movements.includes(status.operation)),
    hasFault: isOnline && !!status && status.fault !== 'none',
    lighting: isOnline ? node.lighting : undefined,
  };
}

export function positionTooltip({ displayName }: RangeTarget, binding: TargetStructureBinding): string {
  // Undefined when no board is matched; the conflict and default texts do without it.
  const address = binding.localControlTarget?.identity.address;
  switch (binding.state) {
    case 'conflict':
      return `${displayName} · конфликт UID, RS-485 или размещения`;
    case 'provisional':
      return `${displayName} · RS-485 №${address} · найдено автоматически`;
    case 'exact':
      return `${displayName} · RS-485 №${address}`;
    default:
      return `${displayName} · оборудование не связано`;
  }
}

interface Place {
  readonly cabinet: number;
  readonly shelf: number;
}

/** Read aloud in place of the drawing. */
export function positionLabel(target: RangeTarget, { cabinet, shelf }: Place, binding: TargetStructureBinding): string {
  const state = positionState(binding);
  // Ends with a comma and a space because the state words always follow. The later pieces bring
  // their own leading comma, so those that do not apply can be empty strings and leave no stray
  // separator.
  const place = `${target.displayName}, шкаф ${cabinet}, полка ${shelf}, позиция ${target.targetNumber}, `;
  return [
    place,
    binding.state === 'conflict' ? 'конфликт аппаратной привязки' : stateWords(state),
    state.node ? `, RS-485 №${state.node.identity.address}` : '',
    state.isOnline ? lightingWords(state.lighting) : '',
    state.isMoving ? ', движение' : '',
    state.hasFault ? ', ошибка мишени' : '',
  ].join('');
}

function stateWords({ node, isOnline, isRaised }: PositionState): string {
  // An unknown position also yields the word for lowered here, so both uses below test for
  // undefined first.
  const position = isRaised ? 'поднята' : 'опущена';
  if (isOnline) return isRaised === undefined ? 'статус неизвестен' : position;
  if (!node) return 'оборудование не связано';
  return isRaised === undefined ? 'не в сети' : `не в сети, последнее положение — ${position}`;
}

function lightingWords(lighting: TargetLighting | undefined): string {
  if (!lighting) return ', подсветка мишени и фон неизвестны';
  const { front, red, green, blue } = lighting;
  const background = red + green + blue > 0 ? `, фон RGB ${red}, ${green}, ${blue}` : ', фон выключен';
  return `, подсветка мишени ${front > 0 ? 'включена' : 'выключена'}${background}`;
}
