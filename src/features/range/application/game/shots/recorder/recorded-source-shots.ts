/*
 * Records shots that a board kept in its memory and ties a lane to the session they belong to.
 * `bindCapture` comes first, as `addSourceShot` refuses an event whose session is not the one in
 * the lane's checkpoint. The sequence of the event then decides: already recorded, next in line,
 * or behind a gap. An accepted shot goes into the draft together with its source event, which
 * moves the cursor on.
 */
import { StateError } from '@/core/errors';
import { formatUtcMilliseconds } from '@/core/time/instant';
import type { KeloSourceShotCapture, KeloSourceShotEvent } from '@/features/devices/domain';
import { namesSourceSession, physicalShotId, type RangeGameDetail, ShotEvent } from '@/features/range/domain';
import type { CheckpointJournal } from './checkpoint-journal';
import type { LaneDraft } from './drafted-lane';
import { durationSince, latest, startOfLane } from './shot-times';

export interface SourceShot {
  readonly batteryMv?: number | undefined;
  readonly detail: RangeGameDetail;
  readonly event: KeloSourceShotEvent;
  readonly serverDeviceId: string;
}

/** A shot from a board's memory. False: it was recorded before. Refused when shots between it and the last are missing. */
export async function addSourceShot(journal: CheckpointJournal, shot: SourceShot): Promise<boolean> {
  const { event } = shot;
  // Checked before the journal is touched, so an event with an unusable time does not even open
  // the lane.
  if (!event.serverClockAnchored) {
    throw new StateError('Palvex source shots require a trusted server-clock anchor.');
  }
  const lane = await laneOfShot(journal, shot);
  const { nextSequence } = ownCapture(lane, event);
  // Reading the memory again brings old events along: when 4 is next, sequence 2 is passed over
  // without an error.
  if (event.sequence < nextSequence) return false;
  // Losses that the event itself reports are accepted. When 2 is next, sequence 5 is refused, but
  // with `missedBefore` 3 it passes, as 5 - 3 = 2.
  if (event.sequence - (event.missedBefore ?? 0) > nextSequence) {
    throw new StateError(`RAM-сессия Palvex потеряла события перед sequence ${event.sequence}.`);
  }
  // The shot must be built from the draft it is added to, since its index and interval come from
  // there.
  const target = await journal.withRoom(lane, 1);
  target.add(shotEventOf(shot, target), event);
  return true;
}

async function laneOfShot(
  journal: CheckpointJournal,
  { detail, event, serverDeviceId }: SourceShot,
): Promise<LaneDraft> {
  // No counters are given, only that the memory can be read, so this reading tells nothing about
  // the limit or the odometer.
  const reading = { observedAt: event.receivedAt, sourceRamAvailable: true };
  await journal.open(detail, new Map([[serverDeviceId, reading]]));
  const lane = detail.lanes.find(({ deviceId }) => deviceId === serverDeviceId);
  if (!lane) throw new StateError('Событие Palvex не относится к рубежу этой игры.');
  const draft = await journal.draft(lane.id);
  if (!draft) throw new StateError('Не подготовлен журнал рубежа для события Palvex.');
  return draft;
}

function ownCapture({ next }: LaneDraft, event: KeloSourceShotEvent): KeloSourceShotCapture {
  if (next.telemetryMode !== 'sourceRamV2') {
    throw new StateError('Источник RAM v2 не зафиксирован для рубежа этой игры.');
  }
  const capture = next.sourceCapture;
  if (!capture) throw new StateError('Точная RAM-сессия Palvex не сохранена до получения выстрела.');
  // Sequences are comparable only within one session; an event of another would be measured
  // against the wrong cursor.
  if (!capture.ownsEvent(event)) throw new StateError('Событие пришло от другой платы или RAM-сессии Palvex.');
  return capture;
}

/** The id names the physical shot: read again after a restart it is the same event. */
function shotEventOf({ batteryMv, detail, event }: SourceShot, { next }: LaneDraft): ShotEvent {
  const { deviceIdentity, bootId, sessionId, sequence } = event;
  const startedAt = startOfLane(detail, next.gameLaneId);
  // A shot dated before the lane's start is given the start as its time.
  const shotAt = latest(event.occurredAt, startedAt);
  return new ShotEvent({
    clientEventId: physicalShotId(event),
    gameLaneId: next.gameLaneId,
    deviceId: next.deviceId,
    shotIndex: next.nextShotIndex,
    shotAt,
    elapsedMs: durationSince(startedAt, shotAt),
    intervalMs: durationSince(next.lastEventAt, shotAt),
    batteryMv,
    payload: {
      source: 'palvex_shot_event',
      source_device_identity: deviceIdentity,
      measurement_quality: 'source_time',
      firmware_boot_id: bootId,
      firmware_session_id: sessionId,
      firmware_event_seq: String(sequence),
      device_monotonic_ticks: event.deviceTicks.toString(),
      device_tick_hz: event.tickHz,
      clock_uncertainty_us: event.clockUncertaintyUs,
      clock_model_id: event.clockModelId,
      utc_reference: 'server_monotonic',
      transport_received_at: formatUtcMilliseconds(event.receivedAt),
    },
  });
}

/** From now on the lane's shots are those of this session. A new one can only begin before its first shot. */
export async function bindCapture(
  journal: CheckpointJournal,
  {
    capture,
    detail,
    serverDeviceId,
  }: { readonly capture: KeloSourceShotCapture; readonly detail: RangeGameDetail; readonly serverDeviceId: string },
): Promise<void> {
  const lane = await journal.laneOf(detail, serverDeviceId);
  const { next } = lane;
  // A lane that already counts by odometer stays with it; otherwise the same shots could come from
  // both sources.
  if (next.telemetryMode === 'legacyOdo') {
    throw new StateError('Рубеж legacy ODO нельзя привязать к RAM-сессии.');
  }
  const known = next.sourceCapture;
  // The checkpoint names a session but holds no complete capture, so it cannot be told whether
  // this is the same one. It is refused, not overwritten.
  if (!known && namesSourceSession(next)) {
    throw new StateError('Сохранённая RAM-сессия не имеет полной физической идентичности.');
  }
  // Binding the same session again does nothing if both cursors agree, for example 2 and 2. A
  // capture at 1 against a checkpoint at 2 is refused.
  if (known?.sessionKey === capture.sessionKey) {
    if (known.nextSequence === capture.nextSequence) return;
    throw new StateError('Курсор RAM-сессии не совпадает с durable checkpoint.');
  }
  if (capture.nextSequence !== 1) {
    throw new StateError('Новая RAM-сессия должна быть привязана до первого события.');
  }
  // `nextShotIndex` is left alone, so numbering runs on across sessions. Time and sequence are
  // cleared: the first shot gets no interval, and its sequence 1 is not taken for an old one.
  lane.move({
    telemetryMode: 'sourceRamV2',
    lastEventAt: undefined,
    lastSourceDeviceIdentity: capture.deviceIdentity,
    lastSourceBootId: capture.bootId,
    lastSourceSessionId: capture.sessionId,
    lastSourceSequence: undefined,
  });
}
