/*
 * Fills the world with boards in different states and with the handovers, ownership events and
 * maintenance records that refer to them. seedDevices reads the clock once, so all times are
 * offsets from one instant. The boards must be stored first, because seedHistory fetches dev_1
 * from the world and raises its binding version. BOARDS serves twice: for the devices and for
 * their bind events.
 */
import type { BindingState, Place, SimDevice, SimHandover, SimOwnershipEvent } from '../records';
import type { ServerWorld } from '../world';

const DAY_MS = 86_400_000;
const HOUR_MS = 3_600_000;

/**
 * One row of BOARDS. What a row leaves out gets its default in device(): type "Palvex v3", status
 * "active", state "bound".
 */
interface SeedBoard {
  readonly id: string;
  readonly serial: string;
  readonly name: string;
  readonly type?: string;
  readonly organizationId?: string;
  readonly locationId?: string;
  readonly lane?: number;
  readonly state?: BindingState;
  readonly status?: SimDevice['status'];
}

/**
 * Spread into boards, ownership events and maintenance records alike, so these agree on
 * organization and location.
 */
const ARENA = { organizationId: 'org_demo', locationId: 'loc_arena' };
const NORTH = { organizationId: 'org_demo', locationId: 'loc_north' };
const V2 = 'Palvex v2';

/** The simulated boards carry the first eight serial numbers; the others exist only in the server's books. */
const BOARDS: readonly SeedBoard[] = [
  { id: 'dev_1', serial: 'PLX-0001', name: 'Привод 1', ...ARENA, lane: 1 },
  { id: 'dev_2', serial: 'PLX-0002', name: 'Привод 2', ...ARENA, lane: 2 },
  { id: 'dev_3', serial: 'PLX-0003', name: 'Привод 3', ...ARENA, lane: 3, type: V2 },
  { id: 'dev_4', serial: 'PLX-0004', name: 'Привод 4', state: 'unassigned' },
  { id: 'dev_5', serial: 'PLX-0005', name: 'Привод 5', organizationId: 'org_demo', state: 'unassigned' },
  { id: 'dev_6', serial: 'PLX-0006', name: 'Привод 6', ...NORTH, lane: 1, type: V2 },
  { id: 'dev_7', serial: 'PLX-0007', name: 'Привод 7', organizationId: 'org_other' },
  { id: 'dev_8', serial: 'PLX-0008', name: 'Привод 8', organizationId: 'org_other', state: 'handover_pending' },
  { id: 'dev_repair', serial: 'PLX-0102', name: 'Привод 2', ...NORTH, lane: 2, status: 'maintenance' },
  { id: 'dev_disabled', serial: 'PLX-0103', name: 'Привод 3', ...NORTH, lane: 3, status: 'disabled' },
  { id: 'dev_leaving', serial: 'PLX-0104', name: 'Привод 4', ...NORTH, lane: 4, state: 'handover_pending' },
];

export function seedDevices(world: ServerWorld): void {
  const now = world.now();
  for (const board of BOARDS) world.devices.set(board.id, device(board, now));
  seedHandovers(world);
  seedHistory(world, now);
  seedMaintenance(world, now);
}

/**
 * Version 1 matches the single bind event, 0 to 1, that seedHistory writes for the bound boards of
 * org_demo; dev_1 is corrected there.
 */
function device(board: SeedBoard, now: number): SimDevice {
  return {
    id: board.id,
    serialNumber: board.serial,
    displayName: board.name,
    deviceType: board.type ?? 'Palvex v3',
    organizationId: board.organizationId,
    locationId: board.locationId,
    laneNumber: board.lane,
    status: board.status ?? 'active',
    bindingState: board.state ?? 'bound',
    bindingVersion: 1,
    firmwareVersion: '10.7.0',
    lastSeenAt: now - HOUR_MS,
  };
}

/** One that can be accepted, and one for each way in which it cannot. */
function seedHandovers(world: ServerWorld): void {
  // What the rows below share. It is spread first, so that a row can replace a value, as
  // dho_expired does with the state and dho_leaving with the device.
  const open: Omit<SimHandover, 'id' | 'token'> = {
    deviceId: 'dev_8',
    code: 'KELO-DEMO-0001',
    state: 'open',
    failedAttempts: 0,
  };
  // The locked one is still "open" and differs only by its 3 failed attempts. All six share one
  // code but have their own tokens.
  const handovers: SimHandover[] = [
    { ...open, id: 'dho_demo', token: 'demo-claim-0001' },
    { ...open, id: 'dho_expired', token: 'demo-claim-0002', state: 'expired' },
    { ...open, id: 'dho_used', token: 'demo-claim-0003', state: 'used' },
    { ...open, id: 'dho_locked', token: 'demo-claim-0004', failedAttempts: 3 },
    { ...open, id: 'dho_other', token: 'demo-claim-0005', forOrganizationId: 'org_third' },
    { ...open, id: 'dho_leaving', token: 'demo-claim-0006', deviceId: 'dev_leaving', forOrganizationId: 'org_other' },
  ];
  for (const handover of handovers) world.handovers.set(handover.id, handover);
}

/** Every bound board was bound once; the first has seen more. */
function seedHistory(world: ServerWorld, now: number): void {
  // The id comes from the length of the list, so it stays unique only while events are never
  // removed. Events are appended in the order of the calls, not of their times.
  const add = (id: string, daysAgo: number, event: Omit<SimOwnershipEvent, 'id' | 'deviceId' | 'createdAt'>) =>
    world.ownershipEvents.push({
      ...event,
      id: `own_${world.ownershipEvents.length + 1}`,
      deviceId: id,
      createdAt: now - daysAgo * DAY_MS,
    });
  // Boards without an organization or of org_other get no event; dev_1 gets its own longer history
  // below.
  for (const { id, organizationId, locationId } of BOARDS) {
    if (organizationId !== 'org_demo' || id === 'dev_1') continue;
    const to: Place = { organizationId, locationId };
    add(id, 60, { eventType: 'bind', beforeVersion: 0, afterVersion: 1, to, actorId: 'usr_tech' });
  }

  const first = world.devices.get('dev_1');
  if (!first) return;
  const owner = { actorId: 'usr_owner' };
  const tech = { actorId: 'usr_tech' };
  // Offering a board and taking the offer back leave the binding version alone, hence 2 before and
  // after.
  const offer = { ...owner, beforeVersion: 2, afterVersion: 2, handoverId: 'dho_old', from: NORTH };
  add('dev_1', 90, {
    ...owner,
    eventType: 'handover_accepted',
    beforeVersion: 0,
    afterVersion: 1,
    from: OTHER,
    to: NORTH,
  });
  // Each event starts from the version at which the one before it ended: 0 to 1, 1 to 2, twice 2
  // to 2, then 2 to 3.
  add('dev_1', 70, { ...tech, eventType: 'bind', beforeVersion: 1, afterVersion: 2, to: { ...NORTH, laneNumber: 1 } });
  add('dev_1', 40, { ...offer, eventType: 'handover_created' });
  add('dev_1', 39, { ...offer, eventType: 'handover_cancelled', reason: 'Привод остаётся у нас' });
  add('dev_1', 30, {
    ...tech,
    eventType: 'move',
    beforeVersion: 2,
    afterVersion: 3,
    from: { ...NORTH, laneNumber: 1 },
    to: ARENA,
    reason: 'Перенос оборудования',
  });
  // device() gave it 1. It must equal the last afterVersion above, or board and history contradict
  // each other.
  first.bindingVersion = 3;
}

/**
 * Declared below its use in seedHistory, which works because that function runs only after the
 * module has loaded.
 */
const OTHER: Place = { organizationId: 'org_other' };

/**
 * Due two days ago and still open, for the board whose status is "maintenance".
 */
function seedMaintenance(world: ServerWorld, now: number): void {
  world.maintenance.set('mnt_overdue', {
    ...NORTH,
    id: 'mnt_overdue',
    deviceId: 'dev_repair',
    status: 'open',
    reason: 'Замена мотора',
    note: 'Ждём запчасть',
    dueAt: now - 2 * DAY_MS,
    openedAt: now - 5 * DAY_MS,
    openedBy: 'usr_tech',
    version: 1,
  });
  // Opened 12 days ago and closed a day later; the closing counts as a change, hence version 2.
  world.maintenance.set('mnt_closed', {
    ...ARENA,
    id: 'mnt_closed',
    deviceId: 'dev_2',
    status: 'closed',
    reason: 'Чистка',
    openedAt: now - 12 * DAY_MS,
    openedBy: 'usr_tech',
    closedAt: now - 11 * DAY_MS,
    closedBy: 'usr_tech',
    closeReason: 'Готово',
    version: 2,
  });
}
