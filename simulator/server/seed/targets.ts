import { addCabinets, cabinetsOf } from '../targets/targets';
import type { ServerWorld } from '../world';

const hubSerial = 'KTH-0001';
/** The hub drives five boards. The fifth is left out here: the console finds its place by itself. */
const recordedBoards = 4;

export function seedTargets(world: ServerWorld): void {
  const size = { cabinets: 2, shelves: 2, targets: 3 };
  addCabinets(world, 'loc_arena', size, (prefix, ...numbers) => [prefix, ...numbers].join('_'));
  const [first] = cabinetsOf(world, 'loc_arena');
  if (!first) return;
  first.hubSerial = hubSerial;
  const places = first.shelves.flatMap((shelf) => shelf.targets).slice(0, recordedBoards);
  for (const [index, target] of places.entries()) {
    target.busAddress = index + 1;
    target.hardwareUid = `4B454C4F000000000000000${index + 1}`;
    target.mechanicalState = 'lowered';
  }
}
