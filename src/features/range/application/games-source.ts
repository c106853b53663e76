import type { RangeOperationsRepository } from '../data/operations-repository';

/** Games of any location, for features that read them beside the operations of the current one. */
export type RangeGamesSource = Pick<RangeOperationsRepository, 'listGames' | 'gameDetail'>;
