/*
 * Checks where the console works after start, reload, restart, loss of the server and changes of
 * rights, using a simulated tablet whose preferences outlast a restart. Each test signs somebody
 * in and opens a controller over that session; `course` then collects what listeners were shown,
 * so a wrong step in between is caught as well as a wrong end. Overlapping requests are staged by
 * holding an answer, waiting until its action is the last one sent, acting, and then letting the
 * answer go.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { Tablet } from '@/features/auth/testing/tablet';
import { RangeWorkspaceController } from './workspace-controller';

/**
 * Keys of the saved copies contain the user id, so this prefix fits only the tests that sign in as
 * the owner.
 */
const prefix = 'kelo.range.workspace.usr_owner';
const place = { address: '', city: '', timezone: 'Europe/Moscow' };

let tablet: Tablet;
let workspace: RangeWorkspaceController;

/** Where the console works at each notice, with the state; a location that vanishes for a moment shows here. */
let course: string[];

function openWorkspace(): RangeWorkspaceController {
  workspace = new RangeWorkspaceController({ ...tablet.platform, session: tablet.session });
  // Emptied for each new controller, so a course begins with the first notice of `initialize`.
  course = [];
  workspace.listen(() => course.push(`${workspace.state} ${workspace.location?.name ?? '-'}`));
  return workspace;
}

async function signIn(name: string): Promise<void> {
  tablet = await Tablet.signedIn(name);
  await openWorkspace().initialize();
}

/**
 * The old controller is disposed first; otherwise its listener would go on writing into the course
 * of the new one.
 */
async function restart(): Promise<void> {
  workspace.dispose();
  await tablet.restart();
  await openWorkspace().initialize();
}

const names = () => workspace.locations.map((location) => location.name);
/**
 * The actions sent since a length of `wire.sent` noted earlier.
 */
const actionsSince = (before: number) => tablet.wire.sent.slice(before);

describe('an owner', () => {
  beforeEach(() => signIn('owner'));

  it('begins at the first location and goes on where the work was, also without the server', async () => {
    expect(course).toEqual(['loading -', 'ready Арена']);
    await workspace.selectLocation('loc_north');
    // Taken while the server still answers, to compare with what the saved copies give back during
    // the outage.
    const seen = [workspace.organizations, workspace.locations];
    expect(workspace.location?.deviceCount).toBeGreaterThan(0);

    tablet.play({ outage: true });
    await restart();
    // The remembered location is there from the first notice after 'loading'; the course never
    // passes through 'Арена' or a ready state without a location.
    expect(course).toEqual(['loading -', 'offline Север', 'offline Север']);
    expect([workspace.organizations, workspace.locations]).toEqual(seen);
    expect(workspace.errorMessage).toBe('Не удалось выполнить запрос к серверу.');

    tablet.play({ outage: false });
    await workspace.retry();
    expect(workspace).toMatchObject({ state: 'ready', errorMessage: undefined });
  });

  // Each case spoils one source, the saved copies or the server, after the location has been
  // chosen.
  it.each([
    ['an unreadable copy', () => tablet.platform.preferences.values.set(`${prefix}.organizations.cache.v1`, '[{}]')],
    ['no copy at all', () => tablet.platform.preferences.values.clear()],
    ['a server out of reach', () => tablet.play({ outage: true })],
    ['a garbled answer', () => tablet.wire.change('location.list', (answer) => (answer.data.locations = {}))],
    ['preferences that do not open', () => (tablet.platform.preferences.opening = 'fails')],
  ])('keeps the location in use over a reload with %s', async (_, spoil) => {
    await workspace.selectLocation('loc_north');
    spoil();
    // Drops the notices of the selection, so that only those of the reloads are judged.
    course = [];
    await workspace.retry();
    // The second reload starts from whatever the first one left in memory and in the preferences.
    await workspace.retry();
    expect(course.filter((step) => !step.endsWith('Север'))).toEqual([]);
  });

  it('is not moved to another location when the one in use is gone', async () => {
    await workspace.selectLocation('loc_north');
    tablet.wire.server.world.locations.delete('loc_north');
    await workspace.retry();
    // While the console runs, the operator has to choose again. Only the restart below falls back
    // to the first location.
    expect(workspace).toMatchObject({ state: 'needsLocation', location: undefined });
    await restart();
    expect(workspace.location?.name).toBe('Арена');
  });

  it('does not lose a location that was created while the list was on its way', async () => {
    const answer = tablet.wire.hold('location.list');
    const reload = workspace.retry();
    // The creation must fall between question and answer, so the test waits until the request is
    // out.
    await vi.waitFor(() => expect(tablet.wire.sent.at(-1)).toBe('location.list'));
    await workspace.createLocation({ name: 'Новая', ...place });
    answer();
    await reload;
    expect(workspace.location?.name).toBe('Новая');
    // The new location takes its place by name, not at the end.
    expect(names()).toEqual(['Арена', 'Новая', 'Север']);
    // With the server gone, the restart can only read the saved copies, which shows that the
    // created location got into them.
    tablet.play({ outage: true });
    await restart();
    expect(workspace.location?.name).toBe('Новая');
  });

  it('creates a location once though the answer is lost', async () => {
    const create = (name: string) => workspace.createLocationWithoutSelecting({ name, ...place });
    // The answer to the first creation is lost, so the caller sees a transport error although the
    // server may have done the work.
    tablet.play({ lose: { 'location.create': 1 } });
    await expect(create('Юг')).rejects.toMatchObject({ code: 'transport_error' });
    const { id } = await create('Юг');
    expect(names()).toEqual(['Арена', 'Север', 'Юг']);
    // Once an attempt has succeeded, the same name stands for a new location with an id of its
    // own.
    expect((await create('Юг')).id).not.toBe(id);
    await workspace.retry();
    // The list of the server has two entries named 'Юг' after three calls, so the repeat after the
    // lost answer did not create another.
    expect(names()).toEqual(['Арена', 'Север', 'Юг', 'Юг']);
  });

  it('is ready when a late failure follows a newer answer', async () => {
    const answer = tablet.wire.hold('organization.list');
    const early = workspace.retry();
    await vi.waitFor(() => expect(tablet.wire.sent.at(-1)).toBe('organization.list'));
    await workspace.retry();
    // Registered after the second reload is complete, so it spoils only the answer still held back
    // from the first.
    tablet.wire.change('organization.list', (late) => (late.ok = undefined));
    answer();
    await early;
    expect(workspace).toMatchObject({ state: 'ready', errorMessage: undefined });
  });
});

describe('leaving a location', () => {
  let agree: () => void;
  let refuse: (error: Error) => void;
  // Leaves its promise open until the test calls `agree` or `refuse`. A further call would
  // overwrite both, so only the latest one can be settled.
  const guard = vi.fn(
    () =>
      new Promise<void>((resolve, reject) => {
        agree = resolve;
        refuse = reject;
      }),
  );

  beforeEach(async () => {
    await signIn('owner');
    // One mock serves the whole group. `mockClear` forgets the calls but keeps the implementation.
    guard.mockClear();
    // Set after sign-in, so the first choice of a location is not held up. A controller opened by
    // `restart` has no guard.
    workspace.locationChangeGuard = guard;
  });

  it('waits for the guard, one change at a time', async () => {
    const change = workspace.selectLocation('loc_north');
    expect(workspace).toMatchObject({ isChangingLocation: true, location: { name: 'Арена' } });
    // Choosing the location in use is accepted while the change waits; choosing the pending one
    // again is refused, as the next lines show.
    await workspace.selectLocation('loc_arena');
    const busy = { code: 'location_change_in_progress' };
    await expect(workspace.selectLocation('loc_north')).rejects.toMatchObject(busy);
    await expect(workspace.selectOrganization('org_demo')).rejects.toMatchObject(busy);
    const update = { locationId: 'loc_arena', name: 'A', address: '' };
    await expect(workspace.updateLocation(update)).rejects.toMatchObject(busy);
    await expect(workspace.createLocation({ name: 'Новая', ...place })).rejects.toMatchObject(busy);
    // A reload is allowed meanwhile and does not end the pending change.
    await workspace.retry();
    agree();
    await change;
    expect(workspace).toMatchObject({ isChangingLocation: false, location: { name: 'Север' } });
    // Neither the refused calls nor the reload asked the guard again.
    expect(guard).toHaveBeenCalledTimes(1);
    // The refused creation and the refused renaming left no trace.
    expect(names()).toEqual(['Арена', 'Север']);
    await restart();
    expect(workspace.location?.name).toBe('Север');
  });

  it('does not happen when the guard refuses', async () => {
    const change = workspace.selectLocation('loc_north');
    refuse(new Error('Games run.'));
    // The caller gets the guard's own error.
    await expect(change).rejects.toThrow('Games run.');
    expect(workspace).toMatchObject({ isChangingLocation: false, location: { name: 'Арена' } });
    // Shows that the refused choice was not saved either.
    await restart();
    expect(workspace.location?.name).toBe('Арена');
  });

  it('has no effect once somebody else has signed in', async () => {
    const change = workspace.selectLocation('loc_north');
    await tablet.session.logout();
    await tablet.signIn('admin');
    // The guard agrees only after the user has changed. The late consent must not move the new
    // user, whose location is still 'Арена'.
    agree();
    await expect(change).rejects.toMatchObject({ code: 'session_superseded' });
    expect(workspace.location?.name).toBe('Арена');
  });

  it('is not asked for when the present organisation is chosen again', async () => {
    course = [];
    await workspace.selectOrganization('org_demo');
    expect(guard).not.toHaveBeenCalled();
    // The organization is selected again without a single notice that lacks the location.
    expect(course.filter((step) => !step.endsWith('Арена'))).toEqual([]);
  });
});

it('never shows the locations of one organisation in another', async () => {
  await signIn('owner');
  // The held answer lists the locations of the first organization and arrives when the second is
  // already chosen.
  const answer = tablet.wire.hold('location.list');
  const reload = workspace.retry();
  await vi.waitFor(() => expect(tablet.wire.sent.at(-1)).toBe('location.list'));
  const created = await workspace.createOrganization({ name: ' Второй тир ', timezone: 'Europe/Moscow' });
  answer();
  await reload;
  expect(workspace).toMatchObject({ state: 'needsLocation', organization: { name: 'Второй тир', role: 'owner' } });
  expect(names()).toEqual([]);
  // Copies are kept under the id of their organization. The one of the new organization stays an
  // empty list, so the late answer was not saved under the wrong id.
  expect(tablet.platform.preferences.values.get(`${prefix}.${created.id}.locations.cache.v1`)).toBe('[]');

  await workspace.createLocation({ name: 'Тир', ...place });
  await restart();
  // The restart opens the second organization, so the choice of organization is remembered along
  // with that of the location.
  expect(workspace.location?.name).toBe('Тир');
  await workspace.selectOrganization('org_demo');
  expect(workspace.location?.name).toBe('Арена');

  tablet.play({ outage: true });
  // A switch that cannot read the other organization fails as a whole and leaves the present place
  // alone.
  await expect(workspace.selectOrganization(created.id)).rejects.toMatchObject({ code: 'transport_error' });
  expect(workspace.location?.name).toBe('Арена');
});

describe('who was invited', () => {
  it('reads each granted location, and a whole organisation at once', async () => {
    // Signs in without the helper, so that the count can be taken between sign-in and
    // `initialize`.
    tablet = await Tablet.signedIn('tech');
    let before = tablet.wire.sent.length;
    await openWorkspace().initialize();
    // One `location.list` for each of the two granted locations.
    expect(actionsSince(before)).toEqual(['organization.list', 'location.list', 'location.list']);

    const member = [...tablet.wire.server.world.members.values()].find(({ userId }) => userId === 'usr_tech');
    // An empty list of locations stands for the whole organization, which is then read with a
    // single request.
    Object.assign(member ?? {}, { locationIds: [] });
    await tablet.session.revalidate();
    // Taken after `revalidate`, so the 'me' expected below comes from `retry` itself.
    before = tablet.wire.sent.length;
    await workspace.retry();
    expect(actionsSince(before)).toEqual(['me', 'organization.list', 'location.list']);
    expect(names()).toEqual(['Арена', 'Север']);
  });

  it('does not see the copies of what was taken away', async () => {
    await signIn('tech');
    const member = [...tablet.wire.server.world.members.values()].find(({ userId }) => userId === 'usr_tech');
    Object.assign(member ?? {}, { locationIds: ['loc_north'] });
    await tablet.session.revalidate();
    // With the outage, the restart has only the copies saved under the wider rights, and they must
    // be filtered by the present ones.
    tablet.play({ outage: true });
    await restart();
    expect(names()).toEqual(['Север']);
  });

  it('without any organisation is asked to create one', async () => {
    await signIn('operator');
    tablet.wire.server.world.members.clear();
    await workspace.retry();
    expect(workspace).toMatchObject({ state: 'needsOrganization', organization: undefined, location: undefined });
  });
});

describe('editing a location', () => {
  // The name has to be trimmed, and the blank address counts as none. `change` is spread last, so
  // a case can override the defaults.
  const edit = (change: object) =>
    workspace.updateLocation({ locationId: 'loc_arena', name: ' Я ', address: ' ', ...change });

  it.each([
    ['owner', ['loc_arena', 'loc_north']],
    ['admin', ['loc_arena']],
    ['tech', []],
    ['operator', []],
  ])('is up to whom it belongs: %s', async (name, editable) => {
    await signIn(name);
    expect(workspace.locations.map(({ id }) => id).filter((id) => workspace.canEditLocation(id))).toEqual(editable);
    const before = tablet.wire.sent.length;
    // Becomes either the saved location or the code of the error, so both outcomes are checked in
    // one place.
    const outcome = await edit({}).catch((error) => error.code);
    if (editable.length > 0) expect(outcome).toMatchObject({ name: 'Я', address: undefined, city: 'Москва' });
    else expect([outcome, ...actionsSince(before)]).toEqual(['forbidden']);
  });

  it('shows and keeps what was saved, though it cannot be read back', async () => {
    await signIn('owner');
    // Spoils the list, so what is shown afterwards can only come from the answer to the update.
    tablet.wire.change('location.list', (answer) => (answer.data = null));
    const saving = edit({ city: 'Тула' });
    // The mark is set as soon as the call is made, and ids are compared without surrounding
    // spaces.
    expect(workspace.isUpdatingLocation(' loc_arena ')).toBe(true);
    await expect(workspace.selectLocation('loc_north')).rejects.toMatchObject({ code: 'location_update_in_progress' });
    await saving;
    // The renamed location moves behind 'Север', since the list is kept in order of name.
    expect(names()).toEqual(['Север', 'Я']);
    expect(workspace).toMatchObject({ location: { name: 'Я', addressLine: 'Тула' }, updatingLocationId: undefined });
    tablet.play({ outage: true });
    await restart();
    expect(workspace.location?.name).toBe('Я');
  });

  // A blank name is refused with a code and a text for the operator; the other two name the wrong
  // argument.
  it.each([
    [{ name: ' ' }, { code: 'invalid_name', message: 'Укажите название точки.' }],
    [{ timezone: ' ' }, { argument: 'timezone' }],
    [{ locationId: 'loc_other' }, { argument: 'locationId' }],
  ])('with %j is refused before anything is sent', async (change, error) => {
    await signIn('owner');
    const before = tablet.wire.sent.length;
    await expect(edit(change)).rejects.toMatchObject(error);
    expect(actionsSince(before)).toEqual([]);
  });

  it('that the server does not confirm changes nothing', async () => {
    await signIn('owner');
    // The altered answer does not count as a confirmation, so the name in the list stays as it
    // was.
    tablet.wire.change('location.update', (answer) => (answer.data.updated = 1));
    await expect(edit({})).rejects.toMatchObject({ code: 'invalid_response' });
    expect(workspace.errorMessage).toBe('Сервер не подтвердил сохранение точки.');
    expect(names()).toEqual(['Арена', 'Север']);
  });
});
