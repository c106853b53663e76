/*
 * Secures a link through the pairing handshake, whose callbacks send their requests over that
 * link. A failure that needs a person marks the board failed and returns false; other errors are
 * thrown to the caller, which hangs up in both cases. The issue kept on the board later tells the
 * connector how long to pause.
 */
import {
  type BlePairingRecoveryReason,
  BlePairingRecoveryRequiredException,
  BlePairingStatus,
} from '@/core/bluetooth/pairing';
import { runBlePairingHandshake } from '@/core/bluetooth/pairing-handshake';
import { StateError } from '@/core/errors';
import { BoardLinkError, type PairingAccess } from '@/platform/board-connection';
import type { BoardLink } from './board-link';
import type { FleetContext } from './context';
import type { FleetBoard } from './fleet-board';

/**
 * The excluded reason needs no text: secureBoard throws for it before the lookup.
 */
const issueTexts: Readonly<Record<Exclude<BlePairingRecoveryReason, 'securityVerificationFailed'>, string>> = {
  phoneBondMissing: 'Плата сопряжена с другим телефоном. Сбросьте сопряжение на плате',
  pairingRequestFailed: 'Сопряжение не выполнено. Подтвердите запрос на телефоне',
};

/** Secures the link where the board asks for it. False: it needs the operator, and the link is given up. */
export async function secureBoard(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<boolean> {
  const { pairing } = link.connection;
  if (!pairing) return true;
  try {
    // The result only decides whether a pairing is announced; after false the link counts as
    // secured, too.
    if (await shakeHands(fleet, board, link, pairing)) {
      fleet.pairingCompletedEvents.emit({ remoteId: board.id, displayName: board.snapshot.name, kind: 'palvex' });
    }
    board.pairingIssue = undefined;
    return true;
  } catch (error) {
    // Once the link has ended, the error is passed on before it can be recorded as a pairing
    // issue.
    if (!(error instanceof BlePairingRecoveryRequiredException) || !link.open) throw error;
    const { reason } = error.issue;
    board.pairingIssue = error.issue;
    // An unsecured link may work the next time; for the rest somebody has to do something.
    if (reason === 'securityVerificationFailed') throw error;
    // Has to be set before the link is hung up: for a failed board the connector pauses 60 s when
    // the phone bond is missing, otherwise until the board is forgiven.
    board.update({ phase: 'failed', statusText: issueTexts[reason] });
    return false;
  }
}

function shakeHands(fleet: FleetContext, board: FleetBoard, link: BoardLink, pairing: PairingAccess): Promise<boolean> {
  let isKnownToBoard = false;
  return runBlePairingHandshake({
    remoteId: board.id,
    // Takes no turn in the queue, so a stop can go in between while a person decides.
    createBond: () => link.besides(() => pairing.createBond()),
    removeBond: () => link.run(() => pairing.removeBond()),
    readBondState: () => link.run(() => pairing.bondState()),
    readStatus: async () => {
      const status = statusOf(await link.run(() => pairing.readStatus()));
      isKnownToBoard = status.bonded;
      return status;
    },
    // Of one that is new here the phone may ask a person first, and nobody hurries him.
    triggerSecurity: (timeoutMs) => link[isKnownToBoard ? 'run' : 'besides'](() => pairing.triggerSecurity(timeoutMs)),
    // The kind 'disconnected' lets the caller take this for a lost link, which it does not log.
    checkActive: () => {
      if (!link.open) throw new BoardLinkError('disconnected', 'The link was lost while pairing.');
    },
    pairingStarted: () => board.update({ statusText: 'Подтвердите сопряжение на телефоне' }),
    questions: fleet.options.pairingQuestions,
  });
}

function statusOf(bytes: Uint8Array): BlePairingStatus {
  const status = BlePairingStatus.tryParse(bytes);
  if (!status) throw new StateError(`Unsupported pairing status: ${bytes}`);
  return status;
}
