import type { BlePairingCompleted } from '@/core/bluetooth/pairing';
import type { Broadcast } from '@/core/state';
import type { TargetHubEvent } from '../target-models';
import type { TargetHubSession } from './hub-session';

/** The console's only speaker with the target hub: finds it, opens a session with it and hears its events. */
export interface TargetHubClient {
  readonly session: TargetHubSession | undefined;
  /** Grows with every session that begins or ends; an event of another epoch is out of date. */
  readonly connectionEpoch: number;

  /** In the order in which the hub sent them, those of the opening session too. */
  readonly events: Broadcast<TargetHubEvent>;
  /** What went wrong besides requests: messages that cannot be read, failing notifications. */
  readonly errors: Broadcast<unknown>;
  /** The radio lost the hub. The session has ended by then. */
  readonly disconnections: Broadcast<void>;
  readonly pairingCompletedEvents: Broadcast<BlePairingCompleted>;

  /** Ends the present session. A failure leaves the radio's link as it is: `disconnect` then. */
  connectAndHandshake(): Promise<TargetHubSession>;
  disconnect(): Promise<void>;
  dispose(): Promise<void>;

  /** The hub of the last connection belongs here: it is looked for first from now on. */
  acceptCurrentCandidate(): void;
  /** It belongs to another place: the next searches pass over it. */
  rejectCurrentCandidate(): void;
  resetRejectedCandidates(): void;
  /** The operator taps to search: where the machine does not search by itself, he is shown what there is. */
  chooseHub(): Promise<void>;
}
