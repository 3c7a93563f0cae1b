import { queryGet, queryRun } from './db.ts';

/** Who works here, as the company server knows them. There is one at most. */
export interface MemberIdentity {
  company_id: string;
  member_id: string;
  member_name: string;
  role: string;
  /** The installation that the device token was given to. */
  instance_id: string;
  device_token: string;
  server_url: string;
  customer_id: string | null;
  user_id: string | null;
  teams_json: string;
}

export function readMemberIdentity(): MemberIdentity | null {
  return queryGet<MemberIdentity>('SELECT * FROM twin_local_identity WHERE id = 1');
}

export function storeMemberIdentity(member: MemberIdentity): void {
  queryRun(
    `INSERT OR REPLACE INTO twin_local_identity (id, company_id, member_id, member_name, role, instance_id,
       device_token, server_url, customer_id, user_id, teams_json, updated_at)
     VALUES (1, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      member.company_id,
      member.member_id,
      member.member_name,
      member.role,
      member.instance_id,
      member.device_token,
      member.server_url,
      member.customer_id,
      member.user_id,
      member.teams_json,
      new Date().toISOString(),
    ],
  );
}
