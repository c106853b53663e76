import { bleId } from '@/platform/ports';
import { VirtualBoard } from './virtual-board';

const OLDER_BOARDS = [3, 6];
const SWITCHED_ON = [1, 2, 3, 4];

/** The eight boards that the seed of the range server knows, with the same serial numbers and names. */
export function seedBoards(): VirtualBoard[] {
  return [1, 2, 3, 4, 5, 6, 7, 8].map((number) => {
    const board = new VirtualBoard({
      serialNumber: `PLX-000${number}`,
      name: `Kelo ${number}`,
      model: OLDER_BOARDS.includes(number) ? 'Palvex v2' : 'Palvex v3',
      chipId: `504C5800A1B2C30${number}`,
      radioId: bleId(`C4:5B:BE:00:00:0${number}`),
      totalShots: 2900 * number + 41,
    });
    board.switchPower(SWITCHED_ON.includes(number));
    return board;
  });
}
