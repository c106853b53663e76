import type { JsonObject, RangeServerCalls } from '@/core/api';
import { dataOf } from '@/core/api';
import { RangeMember } from '../domain';
import { listAt } from './answers';

/** The organisation alone for its owner; everybody else works at one location. */
export interface StaffScope {
  readonly organization_id: string;
  readonly location_id?: string;
}

export interface ChangedMember {
  readonly member: RangeMember;
  /** Told only of letters. */
  readonly emailSent?: boolean;
}

export type MemberAction = 'member.update' | 'member.suspend' | 'member.restore' | 'member.revoke';
export type InvitationAction = 'invite.resend' | 'invite.revoke';

/** The server's list of the staff and of pending invitations. */
export class RangeMembersRepository {
  private readonly server: RangeServerCalls;

  constructor(server: RangeServerCalls) {
    this.server = server;
  }

  async members(scope: StaffScope): Promise<RangeMember[]> {
    const answer = await this.server.authorizedGet('member.list', { ...scope });
    return listAt(dataOf(answer, 'member.list'), 'members', RangeMember.fromJson);
  }

  /** True: the letter was sent. */
  async invite(body: JsonObject): Promise<boolean> {
    const answer = await this.server.authorizedPost('member.invite', body);
    return dataOf(answer, 'member.invite').email_sent === true;
  }

  /** Every change names the version it was made from, so that it cannot undo somebody else's. */
  async change(
    action: MemberAction | InvitationAction,
    scope: StaffScope,
    { id, version }: RangeMember,
    more: JsonObject = {},
  ): Promise<ChangedMember> {
    const [idKey, resultKey] = action.startsWith('invite.') ? ['invitation_id', 'invitation'] : ['member_id', 'member'];
    const body = { ...scope, [idKey]: id, expected_version: version, ...more };
    const data = dataOf(await this.server.authorizedPost(action, body), action);
    const emailSent = typeof data.email_sent === 'boolean' ? data.email_sent : undefined;
    return { member: RangeMember.fromJson(data[resultKey]), emailSent };
  }
}
