/*
 * Runs the staff controller against a simulated tablet and server, with a real workspace
 * controller between them. The tests check who may invite whom, that a refused request never
 * leaves the tablet, and that the list stays right when reads and changes overlap or fail. Answers
 * are held back, altered or made to fail through `tablet.wire` and `tablet.play`, and `wire.sent`
 * tells which actions went out.
 */
import { describe, expect, it, vi } from 'vitest';
import { Tablet } from '@/features/auth/testing/tablet';
import type { RangeMember } from '../domain';
import { RangeMembersController } from './members-controller';
import { RangeWorkspaceController } from './workspace-controller';

/**
 * The workspace must be initialized before `staff.load`, because rights and scope come from its
 * organization and location.
 */
async function openStaff(name: string) {
  const tablet = await Tablet.signedIn(name);
  const workspace = new RangeWorkspaceController({ ...tablet.platform, session: tablet.session });
  await workspace.initialize();
  const staff = new RangeMembersController({ ...tablet.platform, session: tablet.session, workspace });
  await staff.load();
  // Searches the present list at each call, so a row fetched after a change is the new record. The
  // cast hides a missing row, which then fails at its first use.
  const row = (email: string) => staff.members.find((member) => member.email.startsWith(email)) as RangeMember;
  return { tablet, workspace, staff, row };
}

const invitation = { clientRequestId: 'i-1', email: ' one@range.test ', role: 'operator' } as const;

it.each([
  ['owner', ['operator', 'technician', 'administrator'], ['loc_arena', 'loc_north']],
  ['admin', ['operator'], ['loc_arena']],
  ['tech', [], []],
])('%s may invite %j to %j', async (name, roles, locations) => {
  const { staff, tablet } = await openStaff(name);
  expect(staff.state).toBe('ready');
  expect(staff.members.length > 0).toBe(roles.length > 0);
  expect(staff.availableInviteRoles).toEqual(roles);
  expect(staff.availableInviteLocations.map(({ id }) => id)).toEqual(locations);
  // Without the right to manage, `load` shows an empty list and asks the server nothing.
  expect(tablet.wire.sent.includes('member.list')).toBe(staff.canManage);
});

describe('an invitation', () => {
  it('goes to several locations at once, each named once', async () => {
    const { staff } = await openStaff('owner');
    // Trimming, dropping the blank and merging duplicates leaves two ids, sent in the order of the
    // workspace: `loc_arena` before `loc_north`.
    expect(await staff.invite({ ...invitation, locationIds: ['loc_north', ' loc_arena ', 'loc_arena', ''] })).toBe(
      true,
    );
    // `invite` does not add a row to the list, so it takes a reload to see the invitation.
    await staff.load();
    const invited = staff.members.find((member) => member.email === 'one@range.test');
    expect(invited).toMatchObject({ kind: 'invitation', locationIds: ['loc_arena', 'loc_north'] });
  });

  it.each([
    ['owner', { locationIds: [' '] }, 'Для сотрудника выберите хотя бы одну точку.'],
    ['owner', { role: 'owner' }, 'Эту роль нельзя назначить с вашими правами.'],
    ['admin', { locationIds: ['loc_north'] }, 'Одна из выбранных точек недоступна для приглашения.'],
  ] as const)('of %s with %j is refused before anything is sent', async (name, change, message) => {
    const { staff, tablet } = await openStaff(name);
    await expect(staff.invite({ ...invitation, locationIds: ['loc_arena'], ...change })).rejects.toThrow(message);
    expect(tablet.wire.sent).not.toContain('member.invite');
    // These checks throw before `mutate` begins, and only `mutate` records the message of a failed
    // change.
    expect(staff.errorMessage).toBeUndefined();
  });
});

describe('a change', () => {
  it('shows at once, one at a time, also when an older list arrives after it', async () => {
    const { staff, tablet, row } = await openStaff('admin');
    // The reload starts before the suspension and gets its answer after it. The count in
    // `FreshReads` has moved by then, so that answer is dropped and the list is asked for again.
    const answer = tablet.wire.hold('member.list');
    const reload = staff.load();
    await vi.waitFor(() => expect(tablet.wire.sent.at(-1)).toBe('member.list'));

    // Not awaited, so that the next two calls meet a change that is still running.
    const change = staff.suspend(row('operator'));
    await expect(staff.revoke(row('operator'))).rejects.toThrow('Дождитесь завершения текущего изменения.');
    const second = staff.invite({ ...invitation, locationIds: ['loc_arena'] });
    // `invite` refuses with its own wording, unlike `revoke` above, which uses the default message
    // of the guard.
    await expect(second).rejects.toMatchObject({ message: 'Дождитесь завершения текущей операции.', statusCode: 409 });
    await change;
    answer();
    await reload;
    // An older list put in place as it came would show the member as active here.
    expect(row('operator').status).toBe('suspended');
    await staff.restore(row('operator'));
    expect(row('operator').status).toBe('active');
  });

  it('moves a person, and sends a letter again', async () => {
    const { staff, row } = await openStaff('owner');
    await staff.updateMember(row('operator'), { role: 'administrator', locationId: 'loc_north' });
    expect(row('operator')).toMatchObject({ role: 'administrator', locationIds: ['loc_north'] });
    expect(await staff.resendInvitation(row('invited'))).toBe(true);
    await staff.revokeInvitation(row('invited'));
    // A revoked invitation stays in the list with a new status instead of disappearing.
    expect(row('invited').status).toBe('revoked');
  });

  // The cases fail in different ways: for lack of rights, by a refusal of the server that passes
  // through unchanged, and by an unreadable answer that is turned into `invalid_response`.
  it.each([
    ['of an owner', 'owner', () => {}, 'forbidden'],
    [
      'that somebody else was faster with',
      'operator',
      (tablet: Tablet) => tablet.play({ fail: { 'member.revoke': { status: 409, code: 'version_conflict' } } }),
      'version_conflict',
    ],
    [
      'with a garbled answer',
      'operator',
      (tablet: Tablet) => tablet.wire.change('member.revoke', (answer) => (answer.data = {})),
      'invalid_response',
    ],
  ])('%s is refused and leaves the list alone', async (_, email, spoil, code) => {
    const { staff, tablet, row } = await openStaff('owner');
    const before = staff.members;
    spoil(tablet);
    await expect(staff.revoke(row(email))).rejects.toMatchObject({ code });
    // The row is replaced only after a readable answer, and a failed change does not turn the
    // state to 'error'.
    expect(staff).toMatchObject({ members: before, isMutating: false, state: 'ready' });
  });
});

// A refusal of the server brings its own message; an answer that cannot be parsed gets a fixed
// text.
it.each([
  ['refused', (tablet: Tablet) => tablet.play({ outage: true }), 'Не удалось выполнить запрос к серверу.'],
  [
    'garbled',
    (tablet: Tablet) => tablet.wire.change('member.list', (answer) => (answer.data.members = {})),
    'Сервер вернул некорректный список сотрудников.',
  ],
])('a list that is %s leaves the old one and says why', async (_, spoil, message) => {
  const { staff, tablet } = await openStaff('owner');
  const before = staff.members;
  spoil(tablet);
  await staff.load();
  expect(staff).toMatchObject({ state: 'error', errorMessage: message, members: before });
});

it('an administrator who becomes an operator sees nobody else’s access any more', async () => {
  const { staff, tablet, workspace } = await openStaff('admin');
  const shown: number[] = [];
  // Records the length at each notice, so the last entry tells what a listener was shown, not just
  // what the getter would return.
  staff.listen(() => shown.push(staff.members.length));
  const own = [...tablet.wire.server.world.members.values()].find(({ userId }) => userId === 'usr_admin');
  if (own) own.role = 'operator';
  // Rights are computed from the user of the session, so the session has to learn the new role
  // first. The notice of the workspace then makes the controller drop the list.
  await tablet.session.revalidate();
  await workspace.retry();
  expect([staff.canManage, shown.at(-1)]).toEqual([false, 0]);
});
