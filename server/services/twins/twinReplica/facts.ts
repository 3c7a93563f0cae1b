import { randomUUID } from 'node:crypto';
import type { FactPayloads, FactType, TwinActor, TwinFact } from '../../../shared/records/twins.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { createFact, PROTOCOL_VERSION } from '../../../shared/twinProtocol/index.ts';
import { isLoginExpired, loginExpired } from '../companyRequest.ts';
import { identity } from '../identity.ts';
import { endsWork } from './standing.ts';
import { requireTwin } from './twins.ts';

/** Something that is to be told to the team. */
export type FactInput = {
  [Type in FactType]: {
    type: Type;
    entityKey: string;
    payload: FactPayloads[Type];
    baseVersion?: number;
    actorKind?: TwinActor['kind'];
    /** Made up where it isn't given. */
    factId?: string;
  };
}[FactType];

/** In the name of this member; stores nothing. */
export function makeFact(
  twinId: string,
  { actorKind = 'user', factId = randomUUID(), ...input }: FactInput,
): TwinFact {
  const member = identity();
  const twin = requireTwin(twinId);
  if (member?.customerId !== twin.customerId) {
    throw new Refusal(400, '团队成员登记与副本不匹配', { code: 'TEAM_MEMBER_MISMATCH' });
  }
  const isExpired = twin.accessState === 'revoked' && isLoginExpired();
  // How work has ended is kept until the next login, like all that was changed before.
  if (isExpired && !endsWork(input)) {
    throw loginExpired();
  }
  if (twin.accessState === 'revoked' && !isExpired) {
    throw new Refusal(400, '该业务孪生已撤权，本机保留只读副本与待同步出站', { code: 'TWIN_ACCESS_REVOKED' });
  }
  return createFact({
    ...input,
    protocolVersion: PROTOCOL_VERSION,
    factId,
    twinId,
    shellReleaseId: twin.activeReleaseId,
    actor: { memberId: member.memberId, instanceId: member.instanceId, kind: actorKind },
    occurredAt: new Date().toISOString(),
  });
}
