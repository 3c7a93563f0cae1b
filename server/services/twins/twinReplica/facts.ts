import { randomUUID } from 'node:crypto';
import type { FactPayloads, FactType, TwinActor, TwinFact } from '../../../shared/records/twins.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { createFact, PROTOCOL_VERSION } from '../../../shared/twinProtocol/index.ts';
import { isLoginExpired } from '../companyRequest.ts';
import { identity } from '../identity.ts';
import { requireTwin } from './twins.ts';

/** Something that is to be told to the team. */
export type FactInput = {
  [Type in FactType]: {
    type: Type;
    entityKey: string;
    payload: FactPayloads[Type];
    baseVersion?: number;
    actorKind?: TwinActor['kind'];
  };
}[FactType];

/** In the name of this member; stores nothing. */
export function makeFact(twinId: string, { actorKind = 'user', ...input }: FactInput): TwinFact {
  const member = identity();
  const twin = requireTwin(twinId);
  if (member?.customerId !== twin.customerId) {
    throw new Refusal(400, '团队成员登记与副本不匹配', { code: 'TEAM_MEMBER_MISMATCH' });
  }
  if (twin.accessState === 'revoked' && isLoginExpired()) {
    throw new Refusal(400, '你在公司的登录已过期，请重新登录', { code: 'COMPANY_LOGIN_EXPIRED' });
  }
  if (twin.accessState === 'revoked') {
    throw new Refusal(400, '该业务孪生已撤权，本机保留只读副本与待同步出站', { code: 'TWIN_ACCESS_REVOKED' });
  }
  return createFact({
    ...input,
    protocolVersion: PROTOCOL_VERSION,
    factId: randomUUID(),
    twinId,
    shellReleaseId: twin.activeReleaseId,
    actor: { memberId: member.memberId, instanceId: member.instanceId, kind: actorKind },
    occurredAt: new Date().toISOString(),
  });
}
