/*
 * Runs a games controller for tests on the session and clock of a tablet that is passed in.
 * Opening initializes the controller and then refreshes it from the server, while a restart
 * replaces the controller but keeps the preferences, so a test can see what survives.
 */
import type { Tablet } from '@/features/auth/testing/tablet';
import { MemoryPreferences } from '@/platform/sim/memory';
import { GameProfilesController } from '../application/game-profiles-controller';
import { type GameProfile, GameProfilesScope } from '../domain';

/** One of several consoles at the same location, each with a storage of its own. */
export class GamesConsole {
  readonly preferences = new MemoryPreferences();
  /**
   * Replaced by restart, which disposes of the old controller, so read it anew afterwards.
   */
  games: GameProfilesController;
  private readonly tablet: Tablet;

  private constructor(tablet: Tablet) {
    this.tablet = tablet;
    // start reads the tablet, so that has to be set first.
    this.games = this.start();
  }

  /** Shows the server's games. */
  static async open(tablet: Tablet): Promise<GamesConsole> {
    const console = new GamesConsole(tablet);
    await console.games.initialize();
    await console.games.refreshFromServer();
    return console;
  }

  async restart(): Promise<void> {
    this.games.dispose();
    this.games = this.start();
    await this.games.initialize();
  }

  game(id: string): GameProfile {
    const game = this.games.profiles.find((profile) => profile.id === id);
    if (!game) throw new Error(`No game ${id}.`);
    return game;
  }

  get names(): string[] {
    return this.games.profiles.map(({ name }) => name);
  }

  private start(): GameProfilesController {
    return new GameProfilesController({
      scope: new GameProfilesScope({
        accountId: 'usr_owner',
        organizationId: 'org_demo',
        locationId: 'loc_arena',
      }),
      session: this.tablet.session,
      clock: this.tablet.platform.clock,
      openPreferences: this.preferences.open,
    });
  }
}
