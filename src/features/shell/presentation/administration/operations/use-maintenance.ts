/*
 * Keeps a list of maintenance records in step with the server and sends the two changes that can
 * be made to it, opening and closing. Both go the same way: ask the person, remember the answer,
 * start the request, then hand its promise to `change`, which reloads the list whether the request
 * succeeds or fails while the screen is there. Loads may overlap, so each takes a turn from
 * `loads` and its outcome counts only while that turn is live.
 */
import { useCallback, useState } from 'react';
import { isUnreachable, looksOffline } from '@/core/api';
import { Epoch } from '@/core/async';
import { useNotifier } from '@/core/state';
import { operatorText, showSnack, useAlive } from '@/core/ui';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeDeviceRecord, RangeMaintenanceRecord } from '@/features/range/domain';
import { askMaintenance, type MaintenanceAnswer } from './maintenance-editor-sheet';
import { useServerList } from './use-server-list';

/** What the server has recorded of works on the boards, and how a person takes one out of use and back. */
export function useMaintenance(controller: RangeOperationsController) {
  const alive = useAlive();
  const operations = useNotifier(controller);
  const [records, setRecords] = useState<readonly RangeMaintenanceRecord[]>([]);
  const [isLoading, setLoading] = useState(true);
  const [error, setError] = useState<unknown>();
  const [isChanging, setChanging] = useState(false);
  /** A change went out and no answer came: the records may be old. */
  const [isUnsure, setUnsure] = useState(false);
  const [loads] = useState(() => new Epoch());
  /** What was typed and not taken, by operation and board, for the next try. */
  const [refused] = useState(() => new Map<string, MaintenanceAnswer>());
  const load = useCallback(async () => {
    const turn = loads.next();
    // Asked again after each wait, because a later load or the closing of the screen can come in
    // between; without it an old page could replace a newer one.
    const isWanted = () => turn.live && alive();
    setLoading(true);
    try {
      const page = await controller.listDeviceMaintenance();
      if (!isWanted()) return;
      setRecords(page.records);
      setError(undefined);
      setUnsure(false);
    } catch (failure) {
      if (isWanted()) setError(failure);
    } finally {
      if (isWanted()) setLoading(false);
    }
  }, [controller, alive, loads]);
  useServerList(operations, load, isUnsure || looksOffline(error));

  // `work` is already running when it gets here. `load` keeps its own failures in `error`, so a
  // change that succeeded is reported as done even if the reload after it fails.
  const change = async (work: Promise<unknown>, done: string) => {
    setChanging(true);
    try {
      await work;
      // One success empties the map for all boards and both operations, not just for the board
      // that was changed.
      refused.clear();
      await load();
      if (alive()) showSnack(done, { tone: 'success' });
    } catch (failure) {
      if (!alive()) return;
      showSnack(operatorText(failure, '', { any: true }), { tone: 'error' });
      // The server may have carried it out: a second tap must not open a second record.
      if (isUnreachable(failure)) setUnsure(true);
      await load();
    } finally {
      if (alive()) setChanging(false);
    }
  };
  const open = async (device: RangeDeviceRecord) => {
    const { id, laneNumber, displayName } = device;
    const answer = await askMaintenance('open', deviceLine(laneNumber, displayName), refused.get(`open ${id}`));
    if (!answer) return;
    // Stored before the request goes, so that after a failure the next sheet for this board starts
    // with the same answer. The prefix keeps it apart from an answer typed for closing.
    refused.set(`open ${id}`, answer);
    const done = 'Привод исключён из запуска игр до завершения работ.';
    await change(controller.openDeviceMaintenance({ deviceId: id, ...answer }), done);
  };
  const close = async (record: RangeMaintenanceRecord) => {
    const { deviceId, laneNumber, deviceName } = record;
    const answer = await askMaintenance('close', deviceLine(laneNumber, deviceName), refused.get(`close ${deviceId}`));
    if (!answer) return;
    refused.set(`close ${deviceId}`, answer);
    const done = 'Обслуживание закрыто. Привод снова доступен для игр.';
    const { reason, note } = answer;
    await change(controller.closeDeviceMaintenance({ record, reason, note }), done);
  };
  return { operations, records, isLoading, error, isChanging, isUnsure, load, open, close };
}

/**
 * Lane 3 and name "A" give "Рубеж 3 · A"; without a lane a dash takes the place of the number,
 * while lane 0 is still shown as 0.
 */
export const deviceLine = (lane: number | undefined, name: string) => `Рубеж ${lane ?? '—'} · ${name}`;
