import { sleep } from '@/core/async';
import { logFailure } from '@/core/log';
import { type TargetGatewayStatus, TargetLocation, TargetSerialNumber, targetCommands } from '@/platform/hub-wire';
import type { CommandOptions, TargetHubSession } from '../../../data/client/hub-session';
import { TargetCommandException, TargetIdentity, TargetPlacement, TargetStatus } from '../../../domain';
import type { HubConnection } from '../hub-connection';
import type { TargetPlacements } from '../hub-options';

const infoWaitsMs = [0, 120, 300];

/** The bus was busy or the target slow: the same question may well be answered in a moment. */
const passing: ReadonlySet<TargetGatewayStatus> = new Set([
  'queueFull',
  'inProgress',
  'timeout',
  'cancelled',
  'expired',
  'notReady',
  'ioError',
]);

export function isPassing(error: unknown): boolean {
  return error instanceof TargetCommandException && passing.has(error.gatewayStatus);
}

/**
 * Asks targets what they are. What one refuses, does not answer, or answers in the form of another make stays unknown:
 * it says nothing against the hub or the other targets.
 */
export class TargetReader {
  private readonly connection: HubConnection;
  private readonly placements: TargetPlacements;

  constructor(connection: HubConnection, placements: TargetPlacements) {
    this.connection = connection;
    this.placements = placements;
  }

  /** Throws the last refusal: who asks decides whether the target counts as gone. `turn` is awaited before each try. */
  async identity(
    session: TargetHubSession,
    address: number,
    turn: () => Promise<void>,
  ): Promise<TargetIdentity | undefined> {
    for (let attempt = 0; ; attempt += 1) {
      await sleep(infoWaitsMs[attempt] ?? 0);
      await turn();
      try {
        const payload = await this.ask(session, address, targetCommands.getInfo, { ttlMs: 400 });
        return understood(address, () => TargetIdentity.fromInfoPayload(address, payload));
      } catch (error) {
        if (!isPassing(error) || attempt + 1 === infoWaitsMs.length) throw error;
      }
    }
  }

  async serialNumber(session: TargetHubSession, address: number): Promise<string | undefined> {
    const payload = await answered(this.ask(session, address, targetCommands.getSerialNumber, { ttlMs: 400 }));
    return payload && TargetSerialNumber.fromReply(payload);
  }

  async status(
    session: TargetHubSession,
    address: number,
    order?: Pick<CommandOptions, 'atOnce'>,
  ): Promise<TargetStatus | undefined> {
    const payload = await answered(this.ask(session, address, targetCommands.getStatus, { ttlMs: 500, ...order }));
    return payload && understood(address, () => TargetStatus.fromStatusPayload(payload));
  }

  /** What the target says counts; the remembered place stands in for one that does not answer. */
  async placement(session: TargetHubSession, address: number, uidHex: string): Promise<TargetPlacement | undefined> {
    const payload = await answered(this.ask(session, address, targetCommands.getLocation));
    if (!payload) return this.placements.read(uidHex);
    const location = understood(address, () => TargetLocation.fromReply(payload));
    const placement = location && placementOf(location);
    await (placement ? this.placements.write(uidHex, placement) : this.placements.remove(uidHex));
    return placement;
  }

  private async ask(
    session: TargetHubSession,
    address: number,
    command: number,
    options?: CommandOptions,
  ): Promise<Uint8Array> {
    const reply = await this.connection.exchange(session, () => session.command(address, command, options));
    return reply.payload;
  }
}

/** None while one of the numbers is missing. */
export function placementOf({ cabinet, shelf, position }: TargetLocation): TargetPlacement | undefined {
  return cabinet && shelf && position ? new TargetPlacement({ cabinet, shelf, position }) : undefined;
}

async function answered<T>(reply: Promise<T>): Promise<T | undefined> {
  try {
    return await reply;
  } catch (error) {
    if (error instanceof TargetCommandException) return undefined;
    throw error;
  }
}

function understood<T>(address: number, decode: () => T): T | undefined {
  try {
    return decode();
  } catch (error) {
    logFailure(`understand target ${address}`, error);
    return undefined;
  }
}
