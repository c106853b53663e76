import { pollUntil, type SerialQueue, sleep } from '@/core/async';
import type { BleBondState, BleId } from '@/platform/ports';
import {
  BlePairingReconnectRequiredException,
  type BlePairingRecoveryReason,
  BlePairingRecoveryRequiredException,
  type BlePairingStatus,
} from './pairing';

export interface BlePairingSteps {
  readonly remoteId: BleId;
  createBond(): Promise<void>;
  removeBond(): Promise<void>;
  /** The phone's side; nothing when the phone does not tell. */
  readBondState(): Promise<BleBondState | undefined>;
  /** The device's side. */
  readStatus(): Promise<BlePairingStatus>;
  /** A read that makes the phone secure the link. */
  triggerSecurity(timeoutMs: number): Promise<void>;
  /** Throws when the attempt is no longer wanted. Asked between all steps. */
  checkActive(): void;
  pairingStarted(): void;
  /**
   * One for all devices of the console: Android asks a person about each new one, and questions that cover one another
   * are answered wrongly.
   */
  readonly questions: SerialQueue;
}

const knownDeviceMs = 12_000;
const newDeviceMs = 45_000;
const bondPollMs = 250;
/** A lost link fails the question before the phone tells of the loss, and needs no operator. */
const lossIsToldMs = 200;
const verification = { everyMs: 250, reads: 32, withinMs: 8000 };

/** Brings phone and device to a bonded, encrypted link. True when they paired in this connection. */
export async function runBlePairingHandshake(steps: BlePairingSteps): Promise<boolean> {
  let pairedNow = false;
  const step = async <T>(work: Promise<T>): Promise<T> => {
    const result = await work;
    steps.checkActive();
    return result;
  };
  const readStatus = async () => {
    const status = await step(steps.readStatus());
    pairedNow ||= status.pairedInThisConnection;
    return status;
  };

  steps.checkActive();
  const first = await readStatus();
  const phone = await step(settledBond(steps));
  const device = phone.waited ? await readStatus() : first;
  if (phone.bond === 'bonded' && !device.bonded) {
    await step(steps.removeBond());
    throw new BlePairingReconnectRequiredException(steps.remoteId);
  }
  if (phone.bond === 'none' && device.bonded) throw recoveryRequired(steps, 'phoneBondMissing');
  const secure = () => step(steps.triggerSecurity(first.bonded ? knownDeviceMs : newDeviceMs));
  if (phone.bond === 'none') {
    await steps.questions.run(async () => {
      steps.checkActive();
      steps.pairingStarted();
      await step(askPerson(steps));
      await secure();
    });
  } else await secure();
  if (!(await isSecured(readStatus))) throw recoveryRequired(steps, 'securityVerificationFailed');
  return pairedNow;
}

async function askPerson(steps: BlePairingSteps): Promise<void> {
  try {
    await steps.createBond();
  } catch {
    await sleep(lossIsToldMs);
    steps.checkActive();
    throw recoveryRequired(steps, 'pairingRequestFailed');
  }
}

/** A bond in progress is left to end: the operator may still be confirming it. */
async function settledBond(steps: BlePairingSteps) {
  const bond = await steps.readBondState();
  if (bond !== 'bonding') return { bond, waited: false };
  const settled = await pollUntil(
    async () => {
      const state = await steps.readBondState();
      steps.checkActive();
      return state === 'bonding' ? undefined : { state };
    },
    { everyMs: bondPollMs, withinMs: newDeviceMs },
  );
  return { bond: settled.state, waited: true };
}

async function isSecured(readStatus: () => Promise<BlePairingStatus>): Promise<boolean> {
  const start = performance.now();
  for (let read = 0; read < verification.reads; read += 1) {
    const status = await readStatus();
    if (status.bonded && status.encrypted) return true;
    if (performance.now() - start >= verification.withinMs) return false;
    await sleep(verification.everyMs);
  }
  return false;
}

function recoveryRequired({ remoteId }: BlePairingSteps, reason: BlePairingRecoveryReason) {
  return new BlePairingRecoveryRequiredException({ remoteId, reason });
}
