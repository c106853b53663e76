import type { Lifetime } from '@/core/async';
import { requireInRange, TimeoutError } from '@/core/errors';
import type { Unsubscribe } from '@/core/state';
import {
  consoleAddress,
  DamagedFrame,
  hasCapabilities,
  hubCapabilities,
  maxMessageLength,
  maxTtlMs,
  TargetEnvelopeCodec,
  type TargetEnvelopeMessage,
  TargetFleetResult,
  TargetFrame,
  TargetFrameCodec,
  type TargetHubInfo,
  TargetRawRequest,
  TargetRawResult,
  targetCommands,
} from '@/platform/hub-wire';
import { TargetCommandException, TargetHubException, TargetHubSessionEndedException } from '../../domain';
import type {
  TargetHubDeviceInformation,
  TargetHubPeripheral,
  TargetHubTransport,
} from '../transport/target-hub-transport';
import { DemoRequests } from './demo-requests';
import { FirmwareRequests } from './firmware-requests';
import { FleetRequests } from './fleet-requests';
import type { Agreement } from './handshake';
import type { HubDialogue, Question } from './hub-dialogue';
import { QuestionTurns } from './question-turns';
import { TargetRequests } from './target-requests';

const defaultResultMs = 3500;
/** After the hub itself has given the target up, its word of it is still on the way. */
const hubAnswersMs = 1500;
const fleetMs = 5000;

const { raise, lower, cycle, motorTuning, startHallAutoCalibration, startMotorSpeedCalibration } = targetCommands;
const startMotor: ReadonlySet<number> = new Set([
  raise,
  lower,
  cycle,
  motorTuning,
  startHallAutoCalibration,
  startMotorSpeedCalibration,
]);

interface FrameOptions {
  /** How long the hub may wait for the target; 0, the default, leaves it to the hub. */
  readonly ttlMs?: number;
  readonly resultTimeoutMs?: number;
  /** False: a lost answer is not asked for again, because the target may have restarted over the first request. */
  readonly resend?: boolean;
  /** Before everything that waits. */
  readonly atOnce?: boolean;
}

export interface CommandOptions extends FrameOptions {
  readonly payload?: Uint8Array;
}

interface FleetExchange<T> {
  readonly body: Uint8Array;
  readonly read: (answer: TargetEnvelopeMessage) => T;
  readonly timeoutMs?: number;
  readonly resend?: boolean;
}

interface Order {
  /** Before everything that waits. */
  readonly atOnce?: boolean;
  /** Called before the question is sent, each time. What it throws ends it. */
  readonly check?: () => void;
  readonly beginsReport?: boolean;
}

interface SessionParts {
  readonly life: Lifetime;
  readonly epoch: number;
  readonly peripheral: TargetHubPeripheral;
  readonly agreement: Agreement;
  readonly transport: TargetHubTransport;
  readonly dialogue: HubDialogue;
}

/**
 * One session with a hub, from its handshake to the end of the link. Requests run one at a time in the order of the
 * calls; all of them fail with a TargetHubSessionEndedException when the session ends, also those made later.
 */
export class TargetHubSession implements TargetHubDeviceInformation {
  readonly peripheral: TargetHubPeripheral;
  readonly info: TargetHubInfo;
  readonly sessionFlags: number;
  readonly epoch: number;
  readonly firmwareRevision?: string;
  readonly hardwareRevision?: string;
  readonly modelNumber?: string;
  readonly targets = new TargetRequests(this);
  readonly fleet = new FleetRequests(this);
  readonly demos = new DemoRequests(this);
  readonly firmware: FirmwareRequests;
  private readonly life: Lifetime;
  private readonly transport: TargetHubTransport;
  private readonly dialogue: HubDialogue;
  private readonly turns = new QuestionTurns();
  private readonly stops = new Map<number, number>();

  constructor({ life, epoch, peripheral, agreement, transport, dialogue }: SessionParts) {
    const { info, sessionFlags, deviceInformation } = agreement;
    this.life = life;
    this.epoch = epoch;
    this.peripheral = peripheral;
    this.info = info;
    this.sessionFlags = sessionFlags;
    this.firmwareRevision = deviceInformation.firmwareRevision;
    this.hardwareRevision = deviceInformation.hardwareRevision;
    this.modelNumber = deviceInformation.modelNumber;
    this.dialogue = dialogue;
    this.transport = transport;
    this.firmware = new FirmwareRequests(this, transport);
  }

  get open(): boolean {
    return this.life.open;
  }

  /** All of these `hubCapabilities`. */
  offers(capabilities: number): boolean {
    return hasCapabilities(this.sessionFlags, capabilities);
  }

  /** Any wait of a procedure that belongs to this session: fails at once when the session ends. */
  run<T>(work: () => Promise<T>): Promise<T> {
    return this.life.run(work);
  }

  onEnded(listener: () => void): Unsubscribe {
    return this.life.onEnded(listener);
  }

  /** Of whatever the hub has told last, to anybody; nothing where it shows none. */
  async lastEventNumber(): Promise<number | undefined> {
    const value = await this.run(() => this.transport.readLastEvent());
    return value.length === 0 ? undefined : TargetEnvelopeCodec.decodeFragment(value).transactionId;
  }

  // --- Targets

  async executeFrame(frame: TargetFrame, options: FrameOptions = {}): Promise<TargetRawResult> {
    const ttlMs = requireInRange(options.ttlMs ?? 0, 0, maxTtlMs, 'ttlMs');
    const question = (): Question<TargetRawResult> => ({
      kind: 'rawRequest',
      body: TargetRawRequest.encode({ ttlMs, frame }),
      answerKind: 'rawResult',
      read: TargetRawResult.decode,
      timeoutMs: options.resultTimeoutMs ?? (ttlMs > 0 ? ttlMs + hubAnswersMs : defaultResultMs),
      resend: options.resend ?? true,
    });
    const order = { atOnce: options.atOnce, check: this.checkOf(frame) };
    const result = await this.ask(question, order).catch((error) => {
      throw error instanceof DamagedFrame ? new TargetCommandException(error.message, 'ioError') : error;
    });
    if (result.response && !TargetFrameCodec.responseMatches(frame, result.response)) {
      // The hub passes on what it hears: a foreign board says nothing against it.
      throw new TargetCommandException('Mismatched target response', 'ioError');
    }
    return result;
  }

  /** A movement that still waits when somebody stops the target must not begin after the stop. */
  private checkOf({ destination, command }: TargetFrame): () => void {
    const stops = () => this.stops.get(destination) ?? 0;
    if (command === targetCommands.stop) this.stops.set(destination, stops() + 1);
    const before = stops();
    return () => {
      if (startMotor.has(command) && stops() !== before) throw new TargetHubException('Мишень остановлена.');
    };
  }

  /** The reply of a target that accepted the command; else a TargetCommandException. */
  async command(address: number, command: number, options: CommandOptions = {}): Promise<TargetFrame> {
    const sequence = this.dialogue.nextFrameSequence();
    const { payload } = options;
    const frame = new TargetFrame({ destination: address, source: consoleAddress, sequence, command, payload });
    const { gatewayStatus, response } = await this.executeFrame(frame, options);
    const code = `0x${command.toString(16)}`;
    if (!response) {
      throw new TargetCommandException(`Target ${address} command ${code} failed: ${gatewayStatus}`, gatewayStatus);
    }
    if (response.status === 0) return response;
    const refusal = `Target ${address} rejected command ${code} with status ${response.status}`;
    throw new TargetCommandException(refusal, gatewayStatus, response.status);
  }

  /** Nothing when the target refuses or does not answer. */
  async tryCommand(address: number, command: number, ttlMs: number): Promise<TargetFrame | undefined> {
    try {
      return await this.command(address, command, { ttlMs });
    } catch (error) {
      if (error instanceof TargetCommandException || error instanceof TimeoutError) return undefined;
      throw error;
    }
  }

  // --- The hub itself

  /** The result whatever its status. */
  async fleetRequest(body: Uint8Array, timeoutMs = fleetMs, order?: Order): Promise<TargetFleetResult> {
    requireInRange(body.length, 1, maxMessageLength, 'body.length');
    const read = (answer: TargetEnvelopeMessage) => TargetFleetResult.decode(answer.body);
    return this.fleetExchange(() => ({ body, read, timeoutMs }), order);
  }

  /** `prepare` runs when the request's turn has come, so that it can take the time. */
  async fleetExchange<T extends { readonly operation: number }>(
    prepare: () => FleetExchange<T>,
    order: Order = {},
  ): Promise<T> {
    let asked: number | undefined;
    const question = (): Question<T> => {
      if (!this.offers(hubCapabilities.fleet)) throw new TargetHubException('Target Hub Fleet v2 is unsupported');
      const { body, read, timeoutMs = fleetMs, resend = true } = prepare();
      asked = body[0];
      return { kind: 'fleetRequest', body, answerKind: 'fleetResult', read, timeoutMs, resend };
    };
    const result = await this.ask(question, order);
    if (result.operation !== asked) throw new TargetHubException('Fleet response operation mismatch');
    return result;
  }

  private ask<T>(question: () => Question<T>, { atOnce, check, beginsReport }: Order): Promise<T> {
    const exchange = async () => {
      if (!this.open) {
        throw new TargetHubSessionEndedException('Queued command belongs to an expired Target Hub session');
      }
      return this.dialogue.ask(this.life, { ...question(), check, isUrgent: atOnce, beginsReport });
    };
    return atOnce ? this.turns.atOnce(exchange) : this.turns.inTurn(exchange);
  }
}
