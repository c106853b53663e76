/*
 * Fills a new world with organisations, locations, users, memberships and invitations to work
 * with. seedAccounts is the entry and runs the other functions in order. The ids are fixed, so
 * tests and other seeds can refer to them, while the invitations' expiry follows the world's
 * clock.
 */
import { hashPassword } from '../accounts/passwords';
import type { Role, SimUser } from '../records';
import type { ServerWorld } from '../world';

/**
 * Shared by all seeded accounts; each stores its own hash, made with the user's id.
 */
export const SEED_PASSWORD = 'range-dev-2025';

interface SeedAccount extends Pick<SimUser, 'id' | 'email' | 'firstName' | 'lastName'> {
  /**
   * For people who choose an account; it is not stored in the world.
   */
  readonly note: string;
  /**
   * Absent: a user with an unconfirmed address and no membership.
   */
  readonly role?: Role;
  readonly locationIds?: readonly string[];
}

/** The accounts to sign in with. */
export const SEED_ACCOUNTS: readonly SeedAccount[] = [
  {
    id: 'usr_owner',
    email: 'owner@range.test',
    firstName: 'Ольга',
    lastName: 'Орлова',
    role: 'owner',
    locationIds: [],
    note: 'owner',
  },
  {
    id: 'usr_admin',
    email: 'admin@range.test',
    firstName: 'Антон',
    lastName: 'Белов',
    role: 'admin',
    locationIds: ['loc_arena'],
    note: 'administrator of "Арена"',
  },
  {
    id: 'usr_tech',
    email: 'tech@range.test',
    firstName: 'Тимур',
    lastName: 'Волков',
    role: 'technician',
    locationIds: ['loc_arena', 'loc_north'],
    note: 'technician of both locations',
  },
  {
    id: 'usr_operator',
    email: 'operator@range.test',
    firstName: 'Олег',
    lastName: 'Зимин',
    role: 'operator',
    locationIds: ['loc_arena'],
    note: 'operator at "Арена"',
  },
  { id: 'usr_new', email: 'new@range.test', note: 'e-mail not confirmed yet' },
];

const DAY_MS = 86_400_000;

export function seedAccounts(world: ServerWorld): void {
  seedOrganisations(world);
  for (const account of SEED_ACCOUNTS) seedAccount(world, account);
  seedAccount(world, {
    id: 'usr_suspended',
    email: 'suspended@range.test',
    firstName: 'Пётр',
    lastName: 'Лужин',
    role: 'operator',
    locationIds: ['loc_arena'],
    note: 'suspended',
  });
  // Memberships are always seeded as active, so the status can only change after the account is
  // there.
  const suspended = world.members.get('mem_suspended');
  if (suspended) suspended.status = 'suspended';
  seedInvitations(world);
}

function seedOrganisations(world: ServerWorld): void {
  world.organisations.set('org_demo', { id: 'org_demo', name: 'Демо-тир', timezone: 'Europe/Moscow' });
  // Holds two boards; nobody of this world may see it.
  world.organisations.set('org_other', { id: 'org_other', name: 'Другой тир', timezone: 'Europe/Moscow' });

  const common = { organizationId: 'org_demo', country: 'Россия' };
  const locations = [
    { id: 'loc_arena', name: 'Арена', timezone: 'Europe/Moscow', city: 'Москва', address: 'ул. Спортивная, 1' },
    {
      id: 'loc_north',
      name: 'Север',
      timezone: 'Asia/Yekaterinburg',
      city: 'Екатеринбург',
      address: 'ул. Северная, 7',
    },
  ];
  // The map holds new objects, so a location renamed in one world leaves the others alone.
  for (const location of locations) world.locations.set(location.id, { ...common, ...location });
}

/**
 * Taking role, locationIds and note out of the account keeps them from being spread into the
 * user's row.
 */
function seedAccount(world: ServerWorld, { role, locationIds, note: _note, ...user }: SeedAccount): void {
  world.users.set(user.id, {
    ...user,
    passwordHash: hashPassword(user.id, SEED_PASSWORD),
    emailConfirmed: role !== undefined,
    locale: 'ru',
  });
  if (!role) return;
  // The membership's id follows from the user's: usr_owner becomes mem_owner.
  const id = user.id.replace('usr_', 'mem_');
  // The list is copied because memberships can change, while the seed accounts are shared by every
  // world in the process.
  const member = { id, organizationId: 'org_demo', userId: user.id, role, locationIds: [...(locationIds ?? [])] };
  world.members.set(id, { ...member, status: 'active', version: 1 });
}

function seedInvitations(world: ServerWorld): void {
  // The constant assertion keeps role and status as literal types; as plain strings they would not
  // fit an invitation.
  const common = {
    organizationId: 'org_demo',
    role: 'operator',
    locationIds: ['loc_arena'],
    status: 'pending',
    version: 1,
    sendCount: 1,
  } as const;
  // Read once, so both expiry times count from the same instant.
  const now = world.now();
  world.invitations.set('inv_pending', {
    ...common,
    id: 'inv_pending',
    email: 'invited@range.test',
    token: 'demo-invite-0001',
    expiresAt: now + 7 * DAY_MS,
  });
  // Its status is still pending although it ran out three days ago, so only expiresAt tells that
  // it is too late.
  world.invitations.set('inv_expired', {
    ...common,
    id: 'inv_expired',
    email: 'late@range.test',
    token: 'demo-invite-0002',
    expiresAt: now - 3 * DAY_MS,
  });
}
