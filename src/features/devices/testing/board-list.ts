/*
 * Builds the device list that presentation tests work on, and answers the sheets and dialogs its
 * flows open. `BoardList.open` starts a simulated tablet, initializes the game profiles and joins
 * both into one `DeviceList`; `dispose` takes them down again. The answer helpers work on the
 * shared `overlays`, not on one list, and let time pass until something is open.
 */
import { vi } from 'vitest';
import { overlays } from '@/core/ui';
import { GameProfilesController } from '@/features/games/application/game-profiles-controller';
import { GameProfilesScope } from '@/features/games/domain';
import { done, GameTablet } from '@/features/range/testing/game-tablet';
import type { KeloDeviceSnapshot } from '../domain';
import type { DeviceList } from '../presentation/device-list/device-list';
import { DeviceListState } from '../presentation/device-list/device-list-state';
import { listedDevices } from '../presentation/device-list/merge-devices';
import { until } from './simulated-fleet';

/** The board list of a console in the arena, on the screen, over simulated boards and the simulated server. */
export class BoardList {
  readonly tablet: GameTablet;
  readonly list: DeviceList;

  /**
   * Private, so that a list is made through `open` and its profiles are initialized by then.
   */
  private constructor(tablet: GameTablet, gameProfiles: GameProfilesController) {
    this.tablet = tablet;
    this.list = {
      state: new DeviceListState(),
      fleet: tablet.boards.fleet,
      gameProfiles,
      laneGames: tablet.laneGames(),
      operations: tablet.operations,
      canOperateGames: tablet.operations.canOperateGames,
      canConfigureEquipment: tablet.operations.canConfigureEquipment,
      operateGamesDeniedReason: 'Недостаточно прав для запуска игр на этом рубеже.',
      onOpenDuelSetup: vi.fn(async () => undefined),
    };
    // `stopAllGames` starts a stop only while `state.isShown` holds, so the list has to be shown
    // before a test runs such a flow.
    this.list.state.show();
  }

  /**
   * The options are spread after the default user, so a test can open the list as somebody else.
   */
  static async open(options: Parameters<typeof GameTablet.open>[0] = {}): Promise<BoardList> {
    const tablet = await GameTablet.open({ user: 'owner', ...options });
    const { platform, session } = tablet.tablet;
    const scope = new GameProfilesScope({ accountId: 'a', organizationId: 'org_demo', locationId: 'loc_arena' });
    const gameProfiles = new GameProfilesController({ ...platform, scope, session });
    await done(gameProfiles.initialize());
    return new BoardList(tablet, gameProfiles);
  }

  /** The board as its card shows it. */
  card(number: number): KeloDeviceSnapshot {
    // Searches the list that the cards are drawn from, not the fleet's own devices.
    const card = listedDevices(this.list).find(({ id }) => id === this.tablet.boards.id(number));
    if (!card) throw new Error(`Board ${number} is not listed.`);
    return card;
  }

  notice(number: number): string | undefined {
    return this.list.state.notice(this.tablet.boards.id(number))?.message;
  }

  /**
   * The overlays outlive a single list: a sheet left open would be the one that the next test
   * answers.
   */
  dispose(): void {
    overlays.clear();
    this.list.gameProfiles.dispose();
    this.tablet.dispose();
  }
}

/** Answers the next sheet or dialog. */
export async function answer(value: unknown, meanwhile?: () => unknown): Promise<void> {
  // The topmost one that is not already on its way out. It is looked up again for the close,
  // because `meanwhile` may have closed or replaced it; with none left, nothing is closed.
  const top = () => overlays.list.findLast(({ closing }) => !closing);
  await until(() => top() !== undefined, 'a sheet');
  await meanwhile?.();
  top()?.close(value);
}

/** Lets the flow run, and answers the sheet or dialog that it opens. */
export async function answering(flow: Promise<void>, value: unknown, meanwhile?: () => unknown): Promise<void> {
  // The answer has to come first: the flow waits for it, and awaiting the flow before would never
  // get here.
  await answer(value, meanwhile);
  await done(flow);
}
