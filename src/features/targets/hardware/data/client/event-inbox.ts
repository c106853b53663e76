import { FormatError } from '@/core/errors';
import { TargetEnvelopeReassembler, TargetHubEventBody } from '@/platform/hub-wire';
import { type TargetHubEvent, TargetHubException } from '../../domain';

const mostHeld = 8192;

/** The events of one session. Those that come before its handshake has ended are held until then. */
export class EventInbox {
  private readonly sessionEpoch: number;
  private readonly publish: (event: TargetHubEvent) => void;
  private readonly fragments = new TargetEnvelopeReassembler();
  private held: TargetHubEvent[] | undefined = [];

  constructor(sessionEpoch: number, publish: (event: TargetHubEvent) => void) {
    this.sessionEpoch = sessionEpoch;
    this.publish = publish;
  }

  /** One value of the event characteristic. Throws when it cannot be read. */
  hear(value: Uint8Array): void {
    try {
      const event = this.read(value, this.fragments);
      if (event) this.take(event);
    } catch (error) {
      this.fragments.reset();
      throw error;
    }
  }

  /**
   * The session stands. `last` is the event that the hub still showed when the link was made; it is read by itself, so
   * that it does not tear apart an event that is just arriving.
   */
  release(last: Uint8Array, live: () => boolean): void {
    const events = [...this.wholeEvent(last), ...(this.held ?? [])];
    this.held = undefined;
    for (const event of events) if (live()) this.publish(event);
  }

  /** The hub may show only the last piece of a long event: that is no fault. */
  private wholeEvent(value: Uint8Array): readonly TargetHubEvent[] {
    try {
      const event = value.length > 0 ? this.read(value, new TargetEnvelopeReassembler()) : undefined;
      return event ? [event] : [];
    } catch {
      return [];
    }
  }

  private read(value: Uint8Array, fragments: TargetEnvelopeReassembler): TargetHubEvent | undefined {
    const message = fragments.add(value);
    if (!message) return undefined;
    if (message.kind !== 'event') throw new FormatError('Unexpected EVENT message kind');
    const event = { ...TargetHubEventBody.decode(message.body), sessionEpoch: this.sessionEpoch };
    if (event.eventId !== message.transactionId) throw new FormatError('EVENT id/xid mismatch');
    return event;
  }

  private take(event: TargetHubEvent): void {
    if (!this.held) this.publish(event);
    else if (this.held.length < mostHeld) this.held.push(event);
    else throw new TargetHubException('Too many Target Hub events arrived during HELLO');
  }
}
