import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { RunScope } from '../run-scope';
import { createFleet } from './user-parts';

/**
 * Behind the sign-in page: blocks the boards that were left armed when the last person's work ended, or the page was
 * reloaded after it. Those that do not come back meanwhile are left to the fleet of the next person.
 */
export class BoardGuard {
  private readonly run: RunScope;
  private fleet: MultiKeloFleetController | undefined;
  private hasEnded = false;

  constructor(run: RunScope) {
    this.run = run;
  }

  async start(): Promise<void> {
    const { armedBoards } = this.run;
    await armedBoards.abandonAll();
    if (this.hasEnded || !armedBoards.hasAbandoned) return;
    this.fleet = createFleet(this.run);
    this.fleet.serve(false);
    this.fleet.listen(() => {
      if (!armedBoards.hasAbandoned) this.end();
    });
    await this.fleet.start();
  }

  end(): void {
    this.hasEnded = true;
    this.fleet?.dispose();
  }
}
