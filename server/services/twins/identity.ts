import { readMemberIdentity } from '../../models/memberIdentity.ts';
import type { TeamMember } from '../../shared/records/twinReplica.ts';

/** Who works here, with what proves it to the company's server. */
export type Identity = TeamMember & { deviceToken: string };

export function identity(): Identity | null {
  const stored = readMemberIdentity();
  return (
    stored && {
      companyId: stored.company_id,
      customerId: stored.customer_id || stored.company_id,
      memberId: stored.member_id,
      userId: stored.user_id || stored.member_id,
      memberName: stored.member_name,
      role: stored.role,
      teams: JSON.parse(stored.teams_json || '[]'),
      instanceId: stored.instance_id,
      deviceToken: stored.device_token,
      serverUrl: stored.server_url,
    }
  );
}

/** Whether nobody else has registered since; an answer may have been long on its way. */
export const isStill = (before: Identity | null): boolean => identity()?.deviceToken === before?.deviceToken;
