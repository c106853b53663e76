/** The rows of the range server's tables. Instants are milliseconds since 1970 of the server's clock. */

// --- People -------------------------------------------------------------------------------------

export type Role = 'owner' | 'technician' | 'admin' | 'operator';

export interface SimUser {
  readonly id: string;
  email: string;
  passwordHash: string;
  emailConfirmed: boolean;
  pendingEmail?: string;
  firstName?: string;
  lastName?: string;
  phone?: string;
  locale: string;
  /** Sessions begun up to this instant have ended: the password was changed. */
  sessionsFrom?: number;
  /** The account is gone; its games keep the row as an anonymous name. */
  deleted?: boolean;
}

export interface SimOrganisation {
  readonly id: string;
  name: string;
  timezone: string;
}

export interface SimLocation {
  readonly id: string;
  readonly organizationId: string;
  name: string;
  timezone: string;
  country: string;
  city: string;
  address: string;
}

export interface SimMember {
  readonly id: string;
  readonly organizationId: string;
  readonly userId: string;
  role: Role;
  /** Empty: the whole organisation. */
  locationIds: string[];
  status: 'active' | 'suspended' | 'revoked';
  version: number;
}

/** What a membership was before somebody changed it. */
export interface SimFormerMember extends SimMember {
  readonly until: number;
}

export interface SimInvitation {
  readonly id: string;
  readonly organizationId: string;
  readonly email: string;
  readonly role: Role;
  readonly locationIds: readonly string[];
  readonly token: string;
  status: 'pending' | 'revoked' | 'accepted';
  version: number;
  expiresAt: number;
  sendCount: number;
}

export interface SimLetter {
  readonly kind: 'verification' | 'email_change' | 'password_reset' | 'invitation';
  readonly address: string;
  readonly token: string;
  /** Only invitations have a link that the console itself can read. */
  readonly link?: string;
  readonly sent_at: string;
}

export interface SimPasswordReset {
  readonly userId: string;
  readonly expiresAt: number;
}

// --- Boards -------------------------------------------------------------------------------------

export type BindingState = 'bound' | 'handover_pending' | 'unassigned';

export interface SimDevice {
  readonly id: string;
  readonly serialNumber: string;
  displayName: string;
  deviceType?: string;
  /** Absent: held by nobody. */
  organizationId?: string;
  /** Absent: detached, or held by nobody. */
  locationId?: string;
  laneNumber?: number;
  status: 'active' | 'maintenance' | 'disabled';
  bindingState: BindingState;
  bindingVersion: number;
  firmwareVersion?: string;
  lastSeenAt?: number;
}

export interface SimHandover {
  readonly id: string;
  readonly deviceId: string;
  readonly code: string;
  readonly token: string;
  state: 'open' | 'expired' | 'used';
  /** Only this organisation may accept it. */
  readonly forOrganizationId?: string;
  failedAttempts: number;
}

export interface Place {
  readonly organizationId: string;
  readonly locationId?: string;
  readonly laneNumber?: number;
}

export interface SimOwnershipEvent {
  readonly id: string;
  readonly deviceId: string;
  readonly eventType: string;
  readonly createdAt: number;
  readonly beforeVersion: number;
  readonly afterVersion: number;
  readonly reason?: string;
  readonly handoverId?: string;
  readonly from?: Place;
  readonly to?: Place;
  readonly actorId?: string;
}

export interface SimMaintenance {
  readonly id: string;
  readonly deviceId: string;
  readonly organizationId: string;
  readonly locationId: string;
  status: 'open' | 'closed';
  readonly reason: string;
  readonly note?: string;
  readonly dueAt?: number;
  readonly openedAt: number;
  readonly openedBy?: string;
  closedAt?: number;
  closeReason?: string;
  closeNote?: string;
  closedBy?: string;
  version: number;
}

export interface SimAuditEvent {
  readonly id: string;
  readonly requestId: string;
  readonly action: string;
  readonly createdAt: number;
  readonly organizationId?: string;
  /** Absent: seen at every location of the organisation. */
  readonly locationId?: string;
  readonly entity?: { readonly type: string; readonly id: string };
  readonly actorId?: string;
  readonly deviceId?: string;
  readonly payload?: object;
}
