/*
 * Builds the parts of the hub once and ties them together, in an order that matters because many
 * need each other. A part that is handed over directly has to exist already; one that is created
 * further down is reached through a closure, which must not be called before its constant is set.
 * At run time the connection leads: it reports a new session, runs the arrival steps, has the
 * targets read and then calls `ready`, while the end of the session calls `ended`.
 */
import { unawaited } from '@/core/log';
import { hubCapabilities } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../data/client/hub-session';
import { HubDemonstration } from '../demonstration/hub-demonstration';
import { HubFirmware } from '../firmware/hub-firmware';
import { HubTargets } from '../operations/hub-targets';
import { TargetPlaces } from '../operations/target-places';
import { Hearing } from './hearing';
import { HubClock } from './hub-clock';
import { HubConnection, logPrefix } from './hub-connection';
import { HubEvents } from './hub-events';
import { HubJournal } from './hub-journal';
import { HubNews } from './hub-news';
import type { TargetHubOptions } from './hub-options';
import type { HubParts } from './hub-parts';
import { HubTraffic } from './hub-traffic';
import { TargetHydration } from './inventory/target-hydration';
import { TargetInventory } from './inventory/target-inventory';
import { TargetNodes } from './inventory/target-nodes';
import { TargetReader } from './inventory/target-reader';
import { JournalMarks } from './journal-marks';
import { OperationDoor } from './operation-door';
import { TargetJournal } from './target-journal';

/** Makes the hub's parts, and says who is woken when its link opens, is ready, and ends. `changed`: something shows. */
export function assembleHub(options: TargetHubOptions, changed: () => void) {
  const news = new HubNews(changed);
  const traffic = new HubTraffic(options.externalBleBusy, news.changed);
  const nodes = new TargetNodes(() => journal.targetsKnown(), options.clock);
  // The arrival steps run one after another in this order, once the hub has proved to be the
  // location's own. One whose `needs` the hub does not offer is skipped; one that throws ends the
  // whole attempt to connect.
  const connection: HubConnection = new HubConnection({
    options,
    news,
    traffic,
    nodes,
    arrival: [
      {
        stage: 'TIME_SYNC',
        needs: hubCapabilities.timeSync | hubCapabilities.fleet,
        // Has to come before `hearing.resume`, which asks this clock when the hub started.
        run: (one) => clock.synchronize(one),
      },
      {
        stage: 'demo status',
        needs: hubCapabilities.sequentialDemo,
        run: (one) => demonstration.adopt(one),
      },
      { stage: 'last event', run: (one) => hearing.resume(one) },
      { stage: 'automation', needs: hubCapabilities.fleet, run: ({ fleet }) => fleet.setAutomation() },
    ],
    // Registered before the first question of the arrival, so `ended` also runs for a session that
    // breaks off before `ready` was called.
    opened: (session) => session.onEnded(ended),
    readTargets: (session) => inventory.begin(session),
    ready,
  });
  const clock = new HubClock({ clock: options.clock, connection, traffic, news, known: () => journal.tellWaiting() });
  const { recordTargetOperation: record, placements } = options;
  const journal = new TargetJournal({ client: options.client, connection, nodes, clock });
  const marks = new JournalMarks({ clock: options.clock, connection, nodes, told: (us) => hearing.toldUntil(us) });
  // `journal.told` is read right here, not in a closure, so the journal has to be made first.
  const hearing: Hearing = new Hearing({
    clock: options.clock,
    hubClock: clock,
    events: options.client.events,
    told: journal.told,
    store: placements,
  });
  const reader = new TargetReader(connection, placements);
  const hydration = new TargetHydration(nodes, reader, traffic);
  const inventory = new TargetInventory({ connection, traffic, news, nodes, hydration }, reader);
  const door = new OperationDoor({ connection, traffic, news, nodes, inventory, record });
  const hub: HubParts = {
    options,
    news,
    traffic,
    nodes,
    connection,
    reader,
    inventory,
    clock,
    journal,
    marks,
    hearing,
    door,
  };

  // `firmware` is made after the events, hence the closure.
  const events = new HubEvents(hub, (fraction) => firmware.hubReceived(fraction));
  const targets = new HubTargets(hub);
  const places = new TargetPlaces(hub, targets);
  const firmware = new HubFirmware(hub);
  const demonstration = new HubDemonstration(hub);

  // Runs after the targets were read, and only if the session is still the current one. The three
  // tasks at the end are not awaited, so none of them holds up the connection.
  function ready(session: TargetHubSession): void {
    clock.keepInStep(session);
    demonstration.follow();
    unawaited(places.addresses.settleMoved(), 'settle a target that was being moved', logPrefix);
    unawaited(firmware.offers.checkFirmwareUpdates(), 'ask for newer firmware', logPrefix);
    unawaited(firmware.lookForTrials(), 'look for firmware on trial', logPrefix);
  }

  // The clock's timer and the hearing are not stopped here: both listen for the end of the session
  // themselves.
  function ended(): void {
    traffic.linkLost();
    events.sessionEnded();
    demonstration.linkLost();
    firmware.offers.stopChecking();
  }

  // The scan state is passed as a function, so that the journal reads it as it is when asked, not
  // as it was at assembly.
  return { hub, targets, places, firmware, demonstration, journal: new HubJournal(hub, () => events.hubScanRunning) };
}
