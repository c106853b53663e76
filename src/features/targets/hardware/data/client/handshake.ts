/*
 * Opens a session in two stages: read what the hub says of itself, then greet it and compare the
 * answer with that. Each step runs under the connection's `Lifetime`, and any mismatch throws, so
 * an `Agreement` exists only when both accounts fit. The caller keeps it and passes it back as
 * `before` on the next connection, which can spare two reads.
 */
import type { Lifetime } from '@/core/async';
import { type RandomBytes, secureRandom } from '@/core/crypto';
import { TimeoutError } from '@/core/errors';
import {
  hasCapabilities,
  hubCapabilities,
  offeredCapabilities,
  TargetHubHello,
  TargetHubHelloOk,
  TargetHubInfo,
} from '@/platform/hub-wire';
import { TargetHubException } from '../../domain';
import type { TargetHubDeviceInformation, TargetHubTransport } from '../transport/target-hub-transport';
import type { HubDialogue } from './hub-dialogue';

const helloMs = 4000;
const helloOkLength = 16;
const smallestLimit = 20;
const nothing = new Uint8Array();

export interface Agreement {
  readonly info: TargetHubInfo;
  readonly sessionFlags: number;
  readonly deviceInformation: TargetHubDeviceInformation;
  /** As the hub still shows it; possibly none. */
  readonly lastEvent: Uint8Array;
}

/**
 * Brings a fresh link to a session: what the hub says of itself must hold in its answer to the greeting, too. `before`: the
 * last agreement. A hub that has not restarted since is not asked again who it is: somebody may wait to stop a target.
 */
export async function shakeHands(
  life: Lifetime,
  transport: TargetHubTransport,
  dialogue: HubDialogue,
  before: Agreement | undefined,
): Promise<Agreement> {
  const info = TargetHubInfo.decode(await life.run(() => transport.readInfo()));
  if (!hasCapabilities(info.capabilities, hubCapabilities.mandatory)) {
    throw new TargetHubException('Target Hub does not provide mandatory BLE v1 capabilities');
  }
  // Without an earlier agreement this is false, and the hub is asked in full.
  const isSame = before?.info.bootId === info.bootId;
  // The device information is carried over, but the last event is emptied: `EventInbox.release`
  // skips an empty value, so the old event is not published again.
  const { lastEvent, deviceInformation } = isSame
    ? { ...before, lastEvent: nothing }
    : await introduce(life, transport);
  const answer = await greet(life, dialogue);
  if (answer.length !== helloOkLength) throw new TargetHubException('Invalid HELLO_OK length');
  const agreed = TargetHubHelloOk.decode(answer);
  // Both accounts must name the same boot and build; a hub that restarted between the read and the
  // greeting fails here. The capabilities are checked again because the session's flags may be
  // fewer than those offered.
  const fits =
    agreed.bootId === info.bootId &&
    agreed.sessionWord !== 0 &&
    agreed.buildNumber === info.buildNumber &&
    agreed.limit >= smallestLimit &&
    hasCapabilities(agreed.sessionFlags, hubCapabilities.mandatory);
  if (!fits) throw new TargetHubException('HELLO_OK does not match INFO');
  return { info, sessionFlags: agreed.sessionFlags, deviceInformation, lastEvent };
}

async function introduce(life: Lifetime, transport: TargetHubTransport) {
  const lastEvent = await life.run(() => transport.readLastEvent());
  return { lastEvent, deviceInformation: await life.run(() => transport.readDeviceInformation()) };
}

async function greet(life: Lifetime, dialogue: HubDialogue): Promise<Uint8Array> {
  try {
    return await dialogue.ask(life, {
      kind: 'hello',
      body: TargetHubHello.encode({ nonce: newNonce(), offeredFlags: offeredCapabilities }),
      answerKind: 'helloOk',
      read: ({ body }) => body,
      timeoutMs: helloMs,
      resend: false,
    });
  } catch (error) {
    // Only the timeout gets a new wording; other errors, such as the end of the connection, pass
    // unchanged.
    throw error instanceof TimeoutError ? new TargetHubException('HELLO timed out') : error;
  }
}

function newNonce(random: RandomBytes = secureRandom): bigint {
  // `slice` copies the eight bytes into a buffer of their own. Without it, `buffer` could be a
  // larger shared one, and offset 0 would read other bytes.
  const nonce = new DataView(random(8).slice().buffer).getBigUint64(0);
  // Zero is never sent as a nonce; it is drawn again.
  return nonce === 0n ? newNonce(random) : nonce;
}
