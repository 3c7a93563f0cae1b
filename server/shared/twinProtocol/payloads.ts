/*
 * Holds the rule that the payload of each fact type has to meet before the fact is taken further.
 * A rule destructures the members it cares about and hands them to assert helpers, or calls `fail`
 * itself, each with a code that tells what was wrong. Rules return nothing, so passing means not
 * throwing. They look at the payload alone; whether the fact fits the present state is judged in
 * the projection folder.
 */
import type { FactType } from '../records/twins.ts';
import { fail } from './protocolError.ts';
import { assertLogicalKey, assertRecord, assertString, assertTimestamp, isCount } from './values.ts';

type Payload = Record<string, unknown>;

/**
 * Counted as JavaScript string length, in UTF-16 units, so an emoji can take two or more.
 */
const MAX_KNOWLEDGE = 60_000;

/** What a fact of each type must tell. What isn't named here travels along. */
export const payloadRules: Record<FactType, (payload: Payload) => void> = {
  'row.created': ({ values }) => assertRecord(values, 'INVALID_ROW_VALUES'),
  'row.values_updated': ({ values }) => assertRecord(values, 'INVALID_ROW_VALUES'),
  'row.transitioned'({ set, spawn }) {
    assertRecord(set, 'INVALID_ROW_VALUES');
    // Without a spawn the transition only touches its own row. With one, everything a new row
    // needs has to be there, since `judgeRow` builds that row from it.
    if (!spawn) return;
    assertRecord(spawn, 'INVALID_ROW_SPAWN');
    assertRecord(spawn.values, 'INVALID_ROW_SPAWN');
    assertLogicalKey(spawn.tableKey);
    assertLogicalKey(spawn.rowKey);
  },
  'row.deleted': anything,
  'execution.requested'({ actionKey, idempotent, capabilityKey, input }) {
    assertString(actionKey, 'INVALID_ACTION_KEY');
    // The writer has to say this outright, as `claim` decides by it whether work may be taken up
    // after an earlier lease has run out.
    if (typeof idempotent !== 'boolean') fail('INVALID_IDEMPOTENCY_DECLARATION');
    if (capabilityKey !== undefined) assertLogicalKey(capabilityKey);
    if (input !== undefined) assertRecord(input, 'INVALID_EXECUTION_INPUT');
  },
  'execution.claimed'({ requestId, leaseUntil }) {
    assertString(requestId, 'INVALID_REQUEST_ID');
    // Only the form is looked at here. Whether the lease still runs depends on when the server got
    // the fact, which `claim` compares.
    assertTimestamp(leaseUntil, 'INVALID_LEASE');
  },
  'execution.completed'({ requestId, resultFactIds }) {
    assertString(requestId, 'INVALID_REQUEST_ID');
    assertResults(resultFactIds);
  },
  'execution.failed'({ requestId, error, resultFactIds }) {
    assertString(requestId, 'INVALID_REQUEST_ID');
    assertString(error, 'INVALID_EXECUTION_ERROR');
    assertResults(resultFactIds);
  },
  'execution.cancelled'({ requestId, reason }) {
    assertString(requestId, 'INVALID_REQUEST_ID');
    if (reason !== undefined) assertString(reason, 'INVALID_CANCELLATION_REASON');
  },
  'responsibility.assigned'({ capabilityKey, memberId, instanceId }) {
    assertLogicalKey(capabilityKey);
    assertString(memberId, 'INVALID_RESPONSIBILITY_MEMBER');
    assertString(instanceId, 'INVALID_RESPONSIBILITY_INSTANCE');
  },
  'knowledge.published': assertKnowledge,
  'knowledge.revised': assertKnowledge,
  'knowledge.withdrawn': anything,
  'artifact.published'({ name, sha256, size, mimeType }) {
    assertString(name, 'INVALID_ARTIFACT_NAME');
    // Exactly 64 lower-case hex digits; the same hash in capitals is refused.
    if (typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/.test(sha256)) fail('INVALID_ARTIFACT_HASH');
    if (!isCount(size, 0)) fail('INVALID_ARTIFACT_SIZE');
    if (mimeType !== undefined) assertString(mimeType, 'INVALID_ARTIFACT_MIME');
  },
  'artifact.withdrawn': anything,
  'shell.activated': ({ releaseId }) => assertString(releaseId, 'INVALID_SHELL_RELEASE_ID'),
};

function anything(): void {}

function assertResults(ids: unknown): void {
  // An empty list passes, as work may end without results, but a missing list doesn't.
  const named = Array.isArray(ids) && ids.every(id => typeof id === 'string' && id !== '');
  if (!named) fail('INVALID_RESULT_FACTS');
}

function assertKnowledge({ title, content }: Payload): void {
  assertString(title, 'INVALID_KNOWLEDGE_TITLE');
  // Blankness is judged on the trimmed text, length on the text as it came: 60,000 units pass,
  // 60,001 don't, even if the last one is a space.
  if (typeof content !== 'string' || content.trim() === '' || content.length > MAX_KNOWLEDGE)
    fail('INVALID_KNOWLEDGE_CONTENT');
}
