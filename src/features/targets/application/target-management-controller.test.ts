/*
 * Tests the target structure controller against the simulated server: loading, creating a layout,
 * binding boards and queueing commands. The tests steer the server through the tablet's wire,
 * where answers can be altered or held back, and read its log to show what was sent or not.
 * Altered answers stay in force until the next `change` for the same action, so a test that goes
 * on afterwards sets one that does nothing.
 */
import { describe, expect, it, vi } from 'vitest';
import { Tablet } from '@/features/auth/testing/tablet';
import { TargetCommand, TargetLayoutTemplate } from '@/features/range/domain';
import { TargetManagementController } from './target-management-controller';

async function open(name = 'tech', locationId = 'loc_arena') {
  const tablet = await Tablet.signedIn(name);
  const { session, platform } = tablet;
  const targets = new TargetManagementController({ ...platform, session, organizationId: 'org_demo', locationId });
  return { tablet, targets };
}

/**
 * The serial has spaces and small letters and the UID has dashes on purpose: the tests also cover
 * how both are normalised.
 */
const place = {
  hubSerialNumber: ' kth-0001 ',
  hardwareUid: '01-02-03-04-05-06-07-08-09-0a-0b-0c',
  rs485Address: 9,
  cabinetNumber: 1,
  shelfNumber: 1,
  targetNumber: 1,
};

describe('the structure of a location', () => {
  it('is loaded, and stays when a later load fails', async () => {
    const { tablet, targets } = await open('operator');
    await targets.load();
    expect([targets.state, targets.targetCount > 0, targets.canConfigure, targets.canSendCommands]).toEqual([
      'ready',
      true,
      false,
      true,
    ]);
    // Kept to show that the failed load leaves this very structure in place.
    const { layout } = targets;
    // A cabinet number of -1 makes the answer unreadable, which is reported as a malformed
    // structure and not as a refusal by the server.
    tablet.wire.change('target.layout', (envelope) => {
      envelope.data.cabinets[0].cabinet_number = -1;
    });
    await targets.load();
    expect(targets).toMatchObject({
      state: 'error',
      layout,
      errorMessage: 'Сервер вернул некорректную структуру мишеней.',
    });
  });

  it('shows the newest of two loads', async () => {
    const { tablet, targets } = await open();
    const answer = tablet.wire.hold('target.layout');
    const older = targets.load();
    // The older request has to be on its way before the answer is changed and the newer load
    // begins; otherwise their order would be open.
    await vi.waitFor(() => expect(tablet.wire.sent.at(-1)).toBe('target.layout'));
    tablet.wire.change('target.layout', (envelope) => {
      envelope.data.cabinets = [];
    });
    await targets.load();
    expect(targets.targetCount).toBe(0);
    // Takes the change back before the late answer is let go, so that it could bring cabinets
    // again. The count must stay 0, because only the newest load may show its result.
    tablet.wire.change('target.layout', () => {});
    answer();
    await older;
    expect([targets.state, targets.targetCount]).toEqual(['ready', 0]);
  });

  it('is laid out by the server', async () => {
    const { targets } = await open('owner', 'loc_north');
    await targets.createDefault(
      new TargetLayoutTemplate({ cabinetCount: 2, shelvesPerCabinet: 3, targetsPerShelf: 4 }),
    );
    // 2 cabinets of 3 shelves with 4 targets each make 24.
    expect([targets.state, targets.targetCount]).toEqual(['ready', 24]);
  });

  it('is shown when somebody else was first', async () => {
    const { tablet, targets } = await open('owner', 'loc_north');
    const scope = { organizationId: 'org_demo', locationId: 'loc_north' };
    const others = new TargetManagementController({ ...tablet.platform, session: tablet.session, ...scope });
    const template = (cabinetCount: number) =>
      new TargetLayoutTemplate({ cabinetCount, shelvesPerCabinet: 3, targetsPerShelf: 4 });
    await others.createDefault(template(2));
    // The refused template would have given 12 targets. The count of 24 below is the other
    // controller's layout, read because `createDefault` loads again even after a failure.
    await expect(targets.createDefault(template(1))).rejects.toMatchObject({ code: 'target_layout_exists' });
    expect(targets.targetCount).toBe(24);
  });
});

describe('a board at its place', () => {
  /** Fails with what the server, or the console, has against it. */
  async function bind(targets: TargetManagementController, board = place): Promise<void> {
    // `bindHardware` does not reject for a board but returns failures by UID, so the first one is
    // thrown here for `rejects` to see.
    for (const failure of (await targets.bindHardware([board])).values()) throw failure;
  }

  it('is bound, and the new structure shows it', async () => {
    const { targets } = await open();
    await bind(targets);
    // Cabinet, shelf and target 1 of `place` are the first entries of the lists.
    const target = targets.layout?.cabinets[0]?.shelves[0]?.targets[0];
    expect(target).toMatchObject({ hardwareUid: '0102030405060708090A0B0C', controllerChannel: '9' });
  });

  // Each case spoils one field of a valid place, and the error has to name that field.
  it.each([
    [{ hubSerialNumber: '-KTH' }, 'hubSerialNumber'],
    [{ hardwareUid: '0102' }, 'hardwareUid'],
    [{ rs485Address: 255 }, 'rs485Address'],
    [{ shelfNumber: 33 }, 'shelfNumber'],
    [{ targetNumber: 65 }, 'targetNumber'],
  ])('%j is refused before anything is sent', async (fault, argument) => {
    const { tablet, targets } = await open();
    await expect(bind(targets, { ...place, ...fault })).rejects.toMatchObject({ argument });
    expect(tablet.wire.sent).not.toContain('target.hardware.bind');
  });

  it('is not believed when the server answers with another one, or the structure does not show it', async () => {
    const { tablet, targets } = await open();
    // The serial differs from the normalised one only in its letter case, and that is enough for a
    // refusal.
    tablet.wire.change('target.hardware.bind', (envelope) => {
      envelope.data.binding.hub_serial_number = 'kth-0001';
    });
    await expect(bind(targets)).rejects.toThrow('Server returned a different target hardware binding.');
    // The binding itself succeeds from here on, so what fails next is the reading of the structure
    // that should confirm it.
    tablet.wire.change('target.hardware.bind', () => {});
    tablet.wire.change('target.layout', (envelope) => {
      envelope.data = undefined;
    });
    await expect(bind(targets)).rejects.toMatchObject({ code: 'binding_refresh_failed' });
  });

  it('is bound by technicians alone, and never from a location that was left', async () => {
    await expect(bind((await open('operator')).targets)).rejects.toMatchObject({ code: 'forbidden' });
    const { tablet, targets } = await open();
    targets.dispose();
    // Counted after the dispose, so that the sign-in does not matter. With nothing bound, not even
    // the structure is read again.
    const sent = tablet.wire.sent.length;
    await expect(bind(targets)).rejects.toMatchObject({ code: 'location_closed' });
    expect(tablet.wire.sent).toHaveLength(sent);
  });
});

it('commands wait in the queue of the tablet, and what they have changed is read once the server has them', async () => {
  const { tablet, targets } = await open('operator');
  const commands = ['a', 'b'].map((id) => new TargetCommand({ clientRequestId: id, targetId: 't', type: 'raise' }));
  await expect(targets.sendCommands(commands)).rejects.toMatchObject({ code: 'local_queue_unavailable' });
  // Both commands get the queue id 7, so one delivered id is enough for both.
  const enqueueTargetCommand = vi.fn().mockResolvedValue({ id: 7 });
  // `synchronize` hands out this same set each time, so adding an id later changes what the next
  // call reports.
  const delivered = new Set<number>();
  const nothing = { duplicateIds: delivered, needsAttentionIds: delivered };
  targets.attachOutbox({ enqueueTargetCommand, synchronize: async () => ({ deliveredIds: delivered, ...nothing }) });
  expect(await targets.sendCommands(commands)).toEqual([{ clientRequestId: 'a' }, { clientRequestId: 'b' }]);
  expect(enqueueTargetCommand.mock.calls.map(([one]) => [one.command.clientRequestId, one.locationId])).toEqual([
    ['a', 'loc_arena'],
    ['b', 'loc_arena'],
  ]);
  // A batch holds 1 to 500 commands, and an empty one is refused before the queue is touched.
  await expect(targets.sendCommands([])).rejects.toMatchObject({ argument: 'commands' });
  // Id 7 is not delivered yet, so there was no reason to read the structure.
  expect(tablet.wire.sent).not.toContain('target.layout');
  delivered.add(7);
  await targets.sendCommands(commands);
  // `sendCommands` returns once the commands are queued and leaves the delivery to run on, so the
  // reload has to be waited for.
  await vi.waitFor(() => expect(targets.state).toBe('ready'));
});
