/*
 * Gathers the hub's collaborators in one object, so that a class such as HubEvents or HubJournal
 * takes a single argument and reaches the others through it. The imports are types and vanish at
 * run time, so parts may refer to this interface and it to them without a loading cycle. Readonly
 * fixes which part stands here, not the state inside it.
 */
import type { Hearing } from './hearing';
import type { HubClock } from './hub-clock';
import type { HubConnection } from './hub-connection';
import type { HubNews } from './hub-news';
import type { TargetHubOptions } from './hub-options';
import type { HubTraffic } from './hub-traffic';
import type { TargetInventory } from './inventory/target-inventory';
import type { TargetNodes } from './inventory/target-nodes';
import type { TargetReader } from './inventory/target-reader';
import type { JournalMarks } from './journal-marks';
import type { OperationDoor } from './operation-door';
import type { TargetJournal } from './target-journal';

/** What the hub is made of. Each part alone changes its own state; procedures call their verbs. */
export interface HubParts {
  readonly options: TargetHubOptions;
  readonly news: HubNews;
  readonly traffic: HubTraffic;
  readonly nodes: TargetNodes;
  readonly connection: HubConnection;
  readonly reader: TargetReader;
  readonly inventory: TargetInventory;
  readonly clock: HubClock;
  readonly journal: TargetJournal;
  readonly marks: JournalMarks;
  readonly hearing: Hearing;
  readonly door: OperationDoor;
}
