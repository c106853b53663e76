import { hubCapabilities } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../domain';
import { HubClock } from './hub-clock';
import { HubConnection } from './hub-connection';
import { HubNews } from './hub-news';
import type { TargetHubOptions } from './hub-options';
import type { HubParts } from './hub-parts';
import { HubTraffic } from './hub-traffic';
import { JournalMarks } from './journal-marks';
import { OperationDoor } from './operation-door';
import { TargetHydration } from './target-hydration';
import { TargetInventory } from './target-inventory';
import { TargetJournal } from './target-journal';
import { TargetNodes } from './target-nodes';
import { TargetReader } from './target-reader';

/** What whoever has the hub does as it comes and goes. */
export interface HubLife {
  readonly changed: () => void;
  /** What the hub plays with its targets since before this session. */
  readonly adoptDemonstration: (session: TargetHubSession) => Promise<void>;
  readonly ready: (session: TargetHubSession) => void;
  readonly sessionEnded: () => void;
}

export function assembleHub(options: TargetHubOptions, life: HubLife): HubParts {
  const news = new HubNews(life.changed);
  const traffic = new HubTraffic(options.externalBleBusy, news.changed);
  const nodes = new TargetNodes();
  const connection: HubConnection = new HubConnection({
    options,
    news,
    traffic,
    nodes,
    arrival: [
      {
        stage: 'TIME_SYNC',
        needs: hubCapabilities.timeSync | hubCapabilities.fleet,
        run: (one) => clock.synchronize(one),
      },
      {
        stage: 'demo status',
        needs: hubCapabilities.sequentialDemo,
        run: life.adoptDemonstration,
      },
      { stage: 'automation', needs: hubCapabilities.fleet, run: ({ fleet }) => fleet.setAutomation() },
    ],
    opened: (session) => session.onEnded(life.sessionEnded),
    readTargets: (session) => inventory.begin(session),
    ready: life.ready,
  });
  const clock = new HubClock({ clock: options.clock, connection, traffic, news, known: () => journal.timeWaiting() });
  const { recordTargetOperation: record, placements } = options;
  const journal = new TargetJournal({ connection, nodes, clock });
  const marks = new JournalMarks({ clock: options.clock, connection, nodes });
  const reader = new TargetReader(connection, placements);
  const hydration = new TargetHydration(nodes, reader, traffic);
  const targetsKnown = () => journal.targetsKnown();
  const inventory = new TargetInventory({ connection, traffic, news, nodes, hydration, targetsKnown }, reader);
  const door = new OperationDoor({ connection, traffic, news, nodes, inventory, record });
  return { options, news, traffic, nodes, connection, reader, inventory, clock, journal, marks, door };
}
