/*
 * Turns unknown input into facts, or throws the code of the first rule that it breaks.
 * `createFact` checks the envelope, then the payload by the rules of its type, and builds a new
 * object from the checked members. `assertAcceptedFact` takes off what the server has added, sends
 * the rest through `createFact` and compares the server's hash with one computed here. The order
 * of the checks decides which code a caller sees when several rules are broken.
 */
import type { AcceptedFact, FactType, TwinActor, TwinFact } from '../records/twins.ts';
import { contentHash } from './canonical.ts';
import { payloadRules } from './payloads.ts';
import { fail } from './protocolError.ts';
import { assertLogicalKey, assertRecord, assertString, assertTimestamp, isCount } from './values.ts';

export const PROTOCOL_VERSION = 1;

const FACT_MEMBERS = [
  'protocolVersion',
  'factId',
  'twinId',
  'type',
  'shellReleaseId',
  'entityKey',
  'baseVersion',
  'actor',
  'occurredAt',
  'payload',
];
const ACCEPTED_MEMBERS = [...FACT_MEMBERS, 'companyId', 'seq', 'receivedAt', 'contentHash'];

/** Changes of something that others may have changed meanwhile. */
const WITH_BASE_VERSION: FactType[] = [
  'row.values_updated',
  'row.transitioned',
  'row.deleted',
  'execution.claimed',
  'knowledge.revised',
  'knowledge.withdrawn',
  'artifact.withdrawn',
];

/** A fact made of what is given, or the first rule that it breaks. */
export function createFact(input: unknown): TwinFact {
  assertRecord(input, 'INVALID_FACT');
  refuseOthers(input, FACT_MEMBERS, 'UNKNOWN_FACT_FIELD');
  const { protocolVersion, factId, twinId, type, shellReleaseId, entityKey } = input;
  if (protocolVersion !== PROTOCOL_VERSION) fail('UNSUPPORTED_PROTOCOL_VERSION');
  assertString(factId, 'INVALID_FACT_ID');
  assertString(twinId, 'INVALID_TWIN_ID');
  // Has to come before the entity, base version and payload checks, which all choose their rule by
  // the type.
  if (!isFactType(type)) fail('UNSUPPORTED_FACT_TYPE');
  assertString(shellReleaseId, 'INVALID_SHELL_RELEASE_ID');
  assertString(entityKey, 'INVALID_ENTITY_KEY');
  assertEntity(type, entityKey);
  const { actor, occurredAt, payload, baseVersion } = input;
  const { memberId, instanceId, kind } = readActor(actor);
  assertTimestamp(occurredAt);
  assertRecord(payload, 'INVALID_FACT_PAYLOAD');
  // Only undefined counts as left out; null, 0 and 1.5 are refused. A version may also be given
  // where the type needs none.
  if (baseVersion !== undefined && !isCount(baseVersion, 1)) fail('INVALID_BASE_VERSION');
  if (baseVersion === undefined && WITH_BASE_VERSION.includes(type)) fail('BASE_VERSION_REQUIRED');
  payloadRules[type](payload);
  // A release that is activated is named twice, in the payload and in the envelope, and both must
  // agree.
  if (type === 'shell.activated' && payload.releaseId !== shellReleaseId)
    fail('SHELL_ACTIVATION_RELEASE_MISMATCH');
  // Built member by member, with the payload cloned, so later changes to the input don't reach the
  // fact. `baseVersion` is left out when undefined, since `contentHash` would refuse a member
  // without a value.
  return {
    protocolVersion,
    factId,
    twinId,
    type,
    shellReleaseId,
    entityKey,
    ...(baseVersion !== undefined && { baseVersion }),
    actor: { memberId, instanceId, kind },
    occurredAt,
    payload: structuredClone(payload),
  } as TwinFact;
}

export const factContentHash = (fact: TwinFact): string => contentHash(fact);

/** A fact as the company's server hands it out, with every promise of that server checked. */
export function assertAcceptedFact(input: unknown): AcceptedFact {
  assertRecord(input, 'INVALID_ACCEPTED_FACT');
  refuseOthers(input, ACCEPTED_MEMBERS, 'UNKNOWN_ACCEPTED_FACT_FIELD');
  // What remains in `envelope` is the fact alone; `createFact` would refuse the server's four
  // members as unknown.
  const { companyId, seq, receivedAt, contentHash: claimedHash, ...envelope } = input;
  const fact = createFact(envelope);
  assertString(companyId, 'INVALID_COMPANY_ID');
  if (!isCount(seq, 1)) fail('INVALID_FACT_SEQUENCE');
  assertTimestamp(receivedAt, 'INVALID_RECEIVED_AT');
  // Computed from the rebuilt fact, so `seq`, `receivedAt` and `companyId` have no part in it.
  const hash = factContentHash(fact);
  if (claimedHash !== hash) fail('FACT_HASH_MISMATCH');
  return { ...fact, companyId, seq, receivedAt, contentHash: hash };
}

function refuseOthers(input: object, known: string[], code: string): void {
  if (Object.keys(input).some(name => !known.includes(name))) fail(code);
}

/**
 * Asks for own members only: `constructor` would otherwise be found on the prototype and pass as a
 * type.
 */
const isFactType = (type: unknown): type is FactType =>
  typeof type === 'string' && Object.hasOwn(payloadRules, type);

/** What happens at a row names its table and itself; team knowledge and files say what they are. */
function assertEntity(type: FactType, entityKey: string): void {
  // `row.created` gives `row`. Areas without a case below, such as `responsibility` or `shell`,
  // take any key that passed the string check, even `a:b:c`.
  const [area] = type.split('.');
  const parts = entityKey.split(':');
  switch (area) {
    case 'row':
    case 'execution':
      if (parts.length !== 2) fail('INVALID_ENTITY_KEY');
      parts.forEach(assertLogicalKey);
      break;
    case 'knowledge':
    case 'artifact':
      // `knowledge:prices` fits a knowledge fact but not an artifact, as the first part must
      // repeat the area.
      if (parts.length !== 2 || parts[0] !== area) fail('INVALID_ENTITY_KEY');
      assertLogicalKey(parts[1]);
  }
}

function readActor(actor: unknown): TwinActor {
  assertRecord(actor, 'INVALID_ACTOR');
  refuseOthers(actor, ['memberId', 'instanceId', 'kind'], 'INVALID_ACTOR');
  const { memberId, instanceId, kind } = actor;
  assertString(memberId, 'INVALID_ACTOR');
  assertString(instanceId, 'INVALID_ACTOR');
  if (kind !== 'user' && kind !== 'agent' && kind !== 'system') fail('INVALID_ACTOR');
  return { memberId, instanceId, kind };
}
