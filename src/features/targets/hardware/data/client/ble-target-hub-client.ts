import { Lifetime } from '@/core/async';
import { Broadcast, type Unsubscribe } from '@/core/state';
import { type TargetHubEvent, TargetHubException, TargetHubSessionEndedException } from '../../domain';
import type { TargetHubTransport } from '../transport/target-hub-transport';
import { EventInbox } from './event-inbox';
import { type Agreement, shakeHands } from './handshake';
import { HubDialogue } from './hub-dialogue';
import { TargetHubSession } from './hub-session';

/** From the first step towards a session to its end. */
interface Connection {
  readonly life: Lifetime;
  readonly inbox: EventInbox;
  session?: TargetHubSession;
}

/** The console's only speaker with the target hub: finds it, opens a session with it and hears its events. */
export class BleTargetHubClient {
  /** In the order in which the hub sent them, those of the opening session too. */
  readonly events = new Broadcast<TargetHubEvent>();
  /** What went wrong besides requests: messages that cannot be read, failing notifications. */
  readonly errors = new Broadcast<unknown>();
  /** The radio lost the hub. The session has ended by then. */
  readonly disconnections = new Broadcast<void>();
  private readonly transport: TargetHubTransport;
  private readonly dialogue: HubDialogue;
  private readonly subscriptions: readonly Unsubscribe[];
  private connection: Connection | undefined;
  private agreement: Agreement | undefined;
  private epoch = 0;
  private disposed = false;

  constructor(transport: TargetHubTransport) {
    this.transport = transport;
    this.dialogue = new HubDialogue(transport);
    const failed = (error: unknown) => this.errors.emit(error);
    this.subscriptions = [
      transport.resultNotifications.listen((value) => this.read(() => this.dialogue.hear(value)), failed),
      transport.eventNotifications.listen((value) => this.read(() => this.connection?.inbox.hear(value)), failed),
      transport.disconnections.listen(() => {
        this.endConnection('Target Hub disconnected');
        this.disconnections.emit();
      }),
    ];
  }

  get session(): TargetHubSession | undefined {
    return this.connection?.session;
  }

  /** Grows with every session that begins or ends; an event of another epoch is out of date. */
  get connectionEpoch(): number {
    return this.epoch;
  }

  get pairingCompletedEvents() {
    return this.transport.pairingCompletedEvents;
  }

  /** False: the machine finds only hubs that somebody has chosen. */
  get searches(): boolean {
    return this.transport.searches;
  }

  /** Ends the present session. A failure leaves the radio's link as it is: `disconnect` then. */
  async connectAndHandshake({ isUrgent = false } = {}): Promise<TargetHubSession> {
    if (this.disposed) throw new TargetHubException('Client is disposed');
    const connection = this.beginConnection();
    const { life, inbox } = connection;
    const { epoch, transport, dialogue } = this;
    try {
      const peripheral = await transport.connect(isUrgent);
      life.check();
      const agreement = await shakeHands(life, transport, dialogue, this.agreement);
      this.agreement = agreement;
      const session = new TargetHubSession({ life, epoch, peripheral, agreement, transport, dialogue });
      connection.session = session;
      inbox.release(agreement.lastEvent, () => life.open);
      return session;
    } catch (error) {
      if (this.connection === connection) this.connection = undefined;
      life.end(new TargetHubSessionEndedException('The handshake with the Target Hub failed'));
      throw error;
    }
  }

  /** Somebody cannot wait for the session that is being opened. */
  hurry(): void {
    this.transport.hurry();
  }

  async disconnect(): Promise<void> {
    this.endConnection('Target Hub disconnected');
    await this.transport.disconnect();
  }

  async dispose(): Promise<void> {
    if (this.disposed) return;
    this.disposed = true;
    this.endConnection('Target Hub client disposed');
    for (const unsubscribe of this.subscriptions) unsubscribe();
    this.events.close();
    this.errors.close();
    this.disconnections.close();
    await this.transport.dispose();
  }

  /** The hub of the last connection belongs here: it is looked for first from now on. */
  acceptCurrentCandidate(): void {
    this.transport.acceptCurrentCandidate();
  }

  /** It belongs to another place: the next searches pass over it. */
  rejectCurrentCandidate(): void {
    this.transport.rejectCurrentCandidate();
  }

  resetRejectedCandidates(): void {
    this.transport.resetRejectedCandidates();
  }

  /**
   * The operator taps to search: where the machine does not search by itself, he is shown what there is. True: he has
   * chosen another hub than the one that has a link; that is over, and the next attempt is made with his.
   */
  async chooseHub(): Promise<boolean> {
    const isAnother = await this.transport.chooseHub();
    if (isAnother) await this.disconnect();
    return isAnother;
  }

  private beginConnection(): Connection {
    this.endConnection('Starting a new session');
    const life = new Lifetime();
    this.connection = { life, inbox: new EventInbox(this.epoch, (event) => this.events.emit(event)) };
    return this.connection;
  }

  private endConnection(reason: string): void {
    this.epoch += 1;
    const { connection } = this;
    this.connection = undefined;
    this.dialogue.reset();
    connection?.life.end(new TargetHubSessionEndedException(reason));
  }

  /** What cannot be read is told of and changes nothing else. */
  private read(value: () => void): void {
    try {
      value();
    } catch (error) {
      this.errors.emit(error);
    }
  }
}
