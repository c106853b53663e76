import type { TargetHubSession } from '../../../data/client/hub-session';
import type { HubNews } from '../hub-news';
import type { TargetHubOptions } from '../hub-options';
import type { HubTraffic } from '../hub-traffic';
import type { TargetNodes } from '../inventory/target-nodes';

/** One thing to be done with a new session before it is of use. */
interface ArrivalStep {
  /** For the log. */
  readonly stage: string;
  /** `hubCapabilities` without which it is left out. */
  readonly needs?: number;
  run(session: TargetHubSession): Promise<void>;
}

/** What a connection works with, and whom it wakes. */
export interface ConnectionParts {
  readonly options: TargetHubOptions;
  readonly news: HubNews;
  readonly traffic: HubTraffic;
  readonly nodes: TargetNodes;
  readonly arrival: readonly ArrivalStep[];
  /** There is a session; how it fares is still to be seen. */
  readonly opened: (session: TargetHubSession) => void;
  readonly readTargets: (session: TargetHubSession) => Promise<void>;
  /** The hub is there, with its targets. */
  readonly ready: (session: TargetHubSession) => void;
}
