export interface RangeAuditDetailItem {
  readonly label: string;
  readonly value: string;
  /** How the thing ended, where the item says so. */
  readonly outcome?: 'done' | 'failed';
}

export type Payload = Readonly<Record<string, unknown>>;
const technicalKeys = new Set([
  'client_request_id',
  'client_event_id',
  'client_game_id',
  'game_lane_id',
  'game_id',
  'device_id',
  'target_id',
  'target_uid',
  'maintenance_id',
  'handover_id',
  'invitation_id',
  'credential_id',
  'subject_user_id',
  'scope_revision',
]);

export function isTechnicalKey(key: string): boolean {
  return technicalKeys.has(key) || /_(sha256|hash)$/.test(key);
}

/** Collects what the payload says; a key that was told once is not told again. */
export class ChangeList {
  readonly items: RangeAuditDetailItem[] = [];
  private readonly payload: Payload;
  private readonly told = new Set<string>();

  constructor(payload: Payload) {
    this.payload = payload;
  }

  /** True when the payload has one of the keys; none of them is told again. */
  takes(...keys: string[]): boolean {
    for (const key of keys) this.told.add(key);
    return keys.some((key) => key in this.payload);
  }

  add(label: string, value: string, outcome?: RangeAuditDetailItem['outcome']): void {
    if (value.trim() !== '') this.items.push({ label, value, ...(outcome && { outcome }) });
  }

  rest(): [key: string, value: unknown][] {
    return Object.entries(this.payload).filter(([key]) => !this.told.has(key));
  }
}
