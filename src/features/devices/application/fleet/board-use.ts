/** Boards whose game stands on a card of this console, by serial number. */
export interface BoardsInPlay {
  readonly all: ReadonlySet<string | null>;
  readonly paused: ReadonlySet<string | null>;
  /** Their games are over, and nobody has read their last shots. */
  readonly unread: ReadonlySet<string | null>;
}

/** For what this console needs its boards. */
export interface BoardUse {
  /** Nothing until the games of before are known. */
  inPlay: BoardsInPlay | undefined;
  /** By serial number; a board that is none of them is left to whoever may add it. Nothing: any board is welcome. */
  welcome: ReadonlySet<string | null> | undefined;
  /** Somebody works with the boards here. */
  isWanted: boolean;
}
