import {
  type BlePairingRecoveryReason,
  BlePairingRecoveryRequiredException,
  BlePairingStatus,
} from '@/core/bluetooth/pairing';
import { runBlePairingHandshake } from '@/core/bluetooth/pairing-handshake';
import { StateError } from '@/core/errors';
import { BoardLinkError, type PairingAccess } from '@/platform/board-connection';
import type { BoardLink } from './board-link';
import type { BoardSession } from './board-session';
import type { FleetContext } from './context';

const issueTexts: Readonly<Record<Exclude<BlePairingRecoveryReason, 'securityVerificationFailed'>, string>> = {
  phoneBondMissing: 'Плата сопряжена с другим телефоном. Сбросьте сопряжение на плате',
  pairingRequestFailed: 'Сопряжение не выполнено. Подтвердите запрос на телефоне',
};

/** Secures the link where the board asks for it. False: it needs the operator, and the link is given up. */
export async function secureBoard(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<boolean> {
  const { pairing } = session.connection;
  if (!pairing) return true;
  try {
    if (await shakeHands(fleet, link, session, pairing)) {
      fleet.pairingCompletedEvents.emit({ remoteId: link.id, displayName: link.snapshot.name, kind: 'palvex' });
    }
    link.pairingIssue = undefined;
    return true;
  } catch (error) {
    if (!(error instanceof BlePairingRecoveryRequiredException) || !session.open) throw error;
    const { reason } = error.issue;
    link.pairingIssue = error.issue;
    // An unsecured link may work the next time; for the rest somebody has to do something.
    if (reason === 'securityVerificationFailed') throw error;
    link.update({ phase: 'failed', statusText: issueTexts[reason] });
    return false;
  }
}

function shakeHands(
  fleet: FleetContext,
  link: BoardLink,
  session: BoardSession,
  pairing: PairingAccess,
): Promise<boolean> {
  return runBlePairingHandshake({
    remoteId: link.id,
    createBond: () => session.run(() => pairing.createBond()),
    removeBond: () => session.run(() => pairing.removeBond()),
    readBondState: () => session.run(() => pairing.bondState()),
    readStatus: () => session.run(async () => statusOf(await pairing.readStatus())),
    triggerSecurity: (timeoutMs) => session.run(() => pairing.triggerSecurity(timeoutMs)),
    checkActive: () => {
      if (!session.open) throw new BoardLinkError('disconnected', 'The link was lost while pairing.');
    },
    pairingStarted: () => link.update({ statusText: 'Подтвердите сопряжение на телефоне' }),
    questions: fleet.options.pairingQuestions,
  });
}

function statusOf(bytes: Uint8Array): BlePairingStatus {
  const status = BlePairingStatus.tryParse(bytes);
  if (!status) throw new StateError(`Unsupported pairing status: ${bytes}`);
  return status;
}
