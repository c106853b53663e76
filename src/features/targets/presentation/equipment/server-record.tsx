/*
 * Tells the server where boards hang and remembers those for which this failed, so that the
 * telling alone can be repeated. `record` serves both the first attempt and the button in the
 * notice; it binds the targets one after another and merges the failures into the remembered list.
 * That list belongs to one management controller and is neither shown nor continued under another.
 */
import Alert from '@mui/material/Alert';
import Button from '@mui/material/Button';
import { useState } from 'react';
import { hexUpper } from '@/core/bytes';
import { logFailure } from '@/core/log';
import { operatorText, showSnack, useAlive } from '@/core/ui';
import type { TargetManagementController } from '../../application/target-management-controller';
import type { TargetHub } from '../../hardware/application/target-hub';
import type { BindHardware, BoundTarget } from '../details/placement/target-relocation';

interface Unrecorded {
  /** A retry belongs to the location whose targets these are. */
  readonly management: TargetManagementController;
  /**
   * Holds places as they were when the telling failed; `retry` brings them up to date before using
   * them.
   */
  readonly targets: readonly BoundTarget[];
  /** In the server's words, where it has some: a place that it does not know is no matter of the network. */
  readonly reason: string;
}

/** Boards that know their place while the server does not yet: telling it can be repeated alone. */
export function useServerRecord(management: TargetManagementController, hub: TargetHub, bind: BindHardware) {
  const alive = useAlive();
  const [unrecorded, setUnrecorded] = useState<Unrecorded>();
  const [isBusy, setBusy] = useState(false);

  // Gives true when each target of this call was bound. Older failures that were not part of the
  // call do not count.
  const record = async (targets: readonly BoundTarget[]): Promise<boolean> => {
    setBusy(true);
    const missed: BoundTarget[] = [];
    let reason = '';
    for (const target of targets) {
      try {
        await bind(target);
      } catch (error) {
        // Caught inside the loop, so one refusal does not keep the remaining targets from being
        // told. With several failures the reason of the last one is shown.
        logFailure('tell the server where a target hangs', error, '[Target] ');
        missed.push(target);
        reason = operatorText(error, '');
      }
    }
    // Once the component is gone the answer is false, even if every target was bound, and no state
    // is touched.
    if (!alive()) return false;
    setBusy(false);
    setUnrecorded((before) => {
      const older = before?.management === management ? before.targets : [];
      // Targets told just now leave the older list and return if they failed again, so none is
      // listed twice. With A and B open and B told again, success leaves A, while failure leaves A
      // and B.
      const open = [...older.filter((one) => !targets.some((told) => isSame(one, told))), ...missed];
      return open.length > 0 ? { management, targets: open, reason } : undefined;
    });
    return missed.length === 0;
  };
  const open = unrecorded?.management === management ? unrecorded.targets : [];
  const retry = async () => {
    // Since then the boards may have been moved once more.
    const present = open.map((target) => presentPlace(hub, target));
    if (await record(present)) showSnack('Серверная привязка обновлена', { tone: 'success' });
  };
  const notice = open.length > 0 && (
    <Alert
      data-testid="targets-unrecorded"
      severity="error"
      variant="outlined"
      sx={{ m: 1, flex: 'none' }}
      action={
        <Button color="inherit" size="small" disabled={isBusy} onClick={() => void retry()}>
          Повторить
        </Button>
      }
    >
      {`${noticeOf(open)} ${unrecorded?.reason ?? ''}`.trim()}
    </Alert>
  );
  return { record, notice };
}

/**
 * Compared by UID, since the address may have changed between two attempts.
 */
function isSame(a: BoundTarget, b: BoundTarget): boolean {
  return hexUpper(a.uid) === hexUpper(b.uid);
}

function presentPlace(hub: TargetHub, target: BoundTarget): BoundTarget {
  const node = hub.orderedTargets.find(({ identity }) => identity.uidHex === hexUpper(target.uid));
  // A board that the hub does not list, or lists without a place, is told again with the place
  // remembered from the failure.
  if (!node?.placement) return target;
  return { uid: target.uid, address: node.identity.address, placement: node.placement };
}

function noticeOf(targets: readonly BoundTarget[]): string {
  const addresses = targets.map(({ address }) => `№${address}`).join(', ');
  const written = targets.length === 1 ? 'Мишень уже записана' : 'Мишени уже записаны';
  return `${written} во Flash по RS-485 ${addresses}, но серверная привязка не завершена.`;
}
