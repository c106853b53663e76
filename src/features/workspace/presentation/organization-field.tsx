/*
 * Lets a person switch the organisation and shows a message when that fails. The select and the
 * cards of the setup screen both go through chooseOrganization, so a failure looks the same in
 * either place.
 */
import MenuItem from '@mui/material/MenuItem';
import TextField from '@mui/material/TextField';
import { operatorText, showSnack } from '@/core/ui';
import type { RangeWorkspaceController } from '../application/workspace-controller';

/** For who works in several organisations. */
export function OrganizationField({ workspace }: { workspace: RangeWorkspaceController }) {
  const { organizations, organization } = workspace;
  // With one organisation or none there is nothing to switch to, so no field is drawn.
  if (organizations.length < 2) return null;
  return (
    <TextField
      select
      fullWidth
      disabled={workspace.isChangingLocation}
      label="Организация"
      value={organization?.id ?? ''}
      onChange={(event) => void chooseOrganization(workspace, event.target.value)}
      slotProps={{ select: { SelectDisplayProps: { 'data-testid': 'organization-field' } as object } }}
    >
      {organizations.map(({ id, name }) => (
        <MenuItem key={id} value={id} sx={{ minHeight: 48 }}>
          {name}
        </MenuItem>
      ))}
    </TextField>
  );
}

/**
 * Catches the failure itself, which is why callers can drop the promise with void.
 */
export async function chooseOrganization(workspace: RangeWorkspaceController, id: string): Promise<void> {
  try {
    await workspace.selectOrganization(id);
  } catch (error) {
    showSnack(operatorText(error, 'Не удалось сменить организацию. Попробуйте ещё раз.'), { tone: 'error' });
  }
}
