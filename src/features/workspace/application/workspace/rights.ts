/*
 * Answers whether the signed-in user may manage an organisation's locations or edit one of them.
 * An owner passes by role alone; for anybody else RangeAccessPolicy decides.
 */
import { RangeAccessPolicy } from '@/features/auth/domain';
import type { WorkspaceContext } from './context';

/** Creating locations and editing every one of them is up to the owner. */
export function canManageLocations({ user, organization }: WorkspaceContext): boolean {
  if (!user || !organization) return false;
  return organization.role === 'owner' || new RangeAccessPolicy(user).canManageLocations(organization.id);
}

export function canEditLocation(context: WorkspaceContext, locationId: string): boolean {
  const { user, organization, locations } = context;
  const id = locationId.trim();
  // An id missing from the loaded list is refused, even to an owner.
  if (!user || !organization || !locations.some((location) => location.id === id)) return false;
  return canManageLocations(context) || new RangeAccessPolicy(user).may('editLocation', organization.id, id);
}
