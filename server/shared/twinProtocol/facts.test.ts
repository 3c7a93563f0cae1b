/*
 * Checks the rules for facts from outside, through the functions that make and accept them. One
 * valid row fact serves as the pattern: each case changes a few of its members and expects either
 * no error or the code of the first broken rule. The last test adds what the server puts around a
 * fact and shows which of these members the hash covers.
 */
import { describe, expect, test } from 'vitest';
import type { FactType } from '../records/twins.ts';
import { assertAcceptedFact, createFact, factContentHash } from './index.ts';

/**
 * Valid as it stands, so a case that spreads it and changes one member fails for that member
 * alone. Its payload holds a `note` besides the values, which has to be kept.
 */
const row = {
  protocolVersion: 1,
  factId: 'fact-1',
  twinId: 'twin-1',
  type: 'row.created',
  shellReleaseId: 'sha256:1',
  entityKey: 'orders:r1',
  actor: { memberId: 'ann', instanceId: 'inst-1', kind: 'user' },
  occurredAt: '2027-01-01T08:00:00.000Z',
  payload: { values: { title: 'Chairs' }, note: 'kept' },
};
/**
 * `members` comes last and so can replace anything, such as the entity key that knowledge and
 * artifacts need in place of `orders:r1`.
 */
const of = (type: FactType, payload: object, members: object = {}) => ({ ...row, type, payload, ...members });
/**
 * Null stands for an accepted input; otherwise the code of the error is handed back, so that both
 * tables below can compare plain values.
 */
const codeOf = (input: unknown) => {
  try {
    createFact(input);
    return null;
  } catch (error) {
    return (error as { code: string }).code;
  }
};

test('makes a fact of its own, with all that the payload holds', () => {
  const fact = createFact(row);
  expect(fact).toEqual(row);
  // The payload is a copy: changing the input afterwards must not change a fact that may already
  // have been hashed.
  expect(fact.payload).not.toBe(row.payload);
  // The member has to be absent, not just undefined: `toEqual` sees no difference between the two,
  // but the canonical text refuses undefined, and the fact could not be hashed.
  expect(fact).not.toHaveProperty('baseVersion');
});

const asked = { actionKey: 'check', idempotent: true };
const done = { requestId: 'fact-1', resultFactIds: [] };
const page = { title: 'Prices', content: 'All prices' };
/**
 * A hash of 64 small hex digits and a size of 0 are both at the edge of what is allowed; the
 * refused case has the same hash in capitals.
 */
const file = { name: 'a.pdf', sha256: 'a'.repeat(64), size: 0 };
const knowledge = { entityKey: 'knowledge:prices' };
const artifact = { entityKey: 'artifact:a1' };

describe('accepts', () => {
  test.each<[string, object]>([
    ['a base version where none is needed', { ...row, baseVersion: 3 }],
    ['a time with an offset', { ...row, occurredAt: '2027-01-01T08:00:00+08:00' }],
    ['a request without a capability', of('execution.requested', asked)],
    ['a completion without results', of('execution.completed', done)],
    ['a cancellation without a reason', of('execution.cancelled', { requestId: 'fact-1' })],
    ['a transition that makes no row', of('row.transitioned', { set: {}, spawn: null }, { baseVersion: 1 })],
    [
      'knowledge of just the longest size',
      of('knowledge.published', { ...page, content: 'x'.repeat(60_000) }, knowledge),
    ],
    [
      'a title of just the longest size',
      of('knowledge.published', { ...page, title: 'x'.repeat(512) }, knowledge),
    ],
    ['an empty file', of('artifact.published', file, artifact)],
    [
      'any text that names a responsibility',
      of(
        'responsibility.assigned',
        { capabilityKey: 'constructor', memberId: 'a', instanceId: 'i' },
        { entityKey: 'a:b:c' },
      ),
    ],
  ])('%s', (_, input) => {
    expect(codeOf(input)).toBeNull();
  });
});

// Several cases sit close to valid ones. `constructor` is a name that every plain object inherits,
// yet no fact type. A base version of null is not one left out. Three hundred emoji are refused as
// a title though 512 letters pass, because each emoji takes two UTF-16 units, which makes 600.
describe('refuses', () => {
  test.each<[string, unknown]>([
    ['INVALID_FACT', [row]],
    ['UNKNOWN_FACT_FIELD', { ...row, status: 'new' }],
    ['UNSUPPORTED_PROTOCOL_VERSION', { ...row, protocolVersion: '1' }],
    ['INVALID_FACT_ID', { ...row, factId: '\uFEFF ' }],
    ['UNSUPPORTED_FACT_TYPE', { ...row, type: 'constructor' }],
    ['INVALID_ENTITY_KEY', { ...row, entityKey: 'orders:a:b' }],
    ['INVALID_LOGICAL_KEY', { ...row, entityKey: 'orders:_tmp' }],
    ['INVALID_ENTITY_KEY', of('artifact.published', file, knowledge)],
    ['INVALID_ACTOR', { ...row, actor: { ...row.actor, name: 'Ann' } }],
    ['INVALID_ACTOR', { ...row, actor: { ...row.actor, kind: 'robot' } }],
    ['INVALID_TIMESTAMP', { ...row, occurredAt: '2027-01-01 08:00:00Z' }],
    ['INVALID_TIMESTAMP', { ...row, occurredAt: '2027-01-01T08:00:00.0001Z' }],
    ['INVALID_TIMESTAMP', { ...row, occurredAt: '2027-13-01T08:00:00Z' }],
    ['INVALID_BASE_VERSION', { ...row, baseVersion: null }],
    ['INVALID_BASE_VERSION', { ...row, baseVersion: 1.5 }],
    ['BASE_VERSION_REQUIRED', of('row.deleted', {})],
    ['INVALID_ROW_VALUES', of('row.created', { values: [] })],
    ['INVALID_ROW_SPAWN', of('row.transitioned', { set: {}, spawn: {} }, { baseVersion: 1 })],
    ['INVALID_LOGICAL_KEY', of('execution.requested', { ...asked, capabilityKey: null })],
    ['INVALID_EXECUTION_INPUT', of('execution.requested', { ...asked, input: null })],
    ['INVALID_RESULT_FACTS', of('execution.completed', { ...done, resultFactIds: [''] })],
    ['INVALID_CANCELLATION_REASON', of('execution.cancelled', { requestId: 'fact-1', reason: '' })],
    [
      'INVALID_KNOWLEDGE_CONTENT',
      of('knowledge.published', { ...page, content: 'x'.repeat(60_001) }, knowledge),
    ],
    ['INVALID_KNOWLEDGE_TITLE', of('knowledge.published', { ...page, title: '😀'.repeat(300) }, knowledge)],
    ['INVALID_ARTIFACT_HASH', of('artifact.published', { ...file, sha256: 'A'.repeat(64) }, artifact)],
    ['SHELL_ACTIVATION_RELEASE_MISMATCH', of('shell.activated', { releaseId: 'sha256:2' })],
  ])('%s %#', (code, input) => {
    expect(codeOf(input)).toBe(code);
  });
});

test('knows an accepted fact by its hash, whatever its number and time', () => {
  const fact = createFact(row);
  const accepted = {
    companyId: 'c1',
    seq: 4,
    receivedAt: '2027-01-01T08:00:01Z',
    contentHash: factContentHash(fact),
    ...fact,
  };
  expect(assertAcceptedFact(accepted)).toEqual(accepted);
  // The number given by the server is outside the hash, so another one leaves the hash valid.
  expect(assertAcceptedFact({ ...accepted, seq: 5 }).contentHash).toBe(accepted.contentHash);
  // The id is part of the hashed fact; with the old hash beside it, the two no longer agree.
  expect(() => assertAcceptedFact({ ...accepted, factId: 'fact-2' })).toThrow('FACT_HASH_MISMATCH');
  expect(() => assertAcceptedFact({ ...accepted, seq: 0 })).toThrow('INVALID_FACT_SEQUENCE');
  // The surplus member is found before the inner fact is checked, hence the code for accepted
  // facts and not `UNKNOWN_FACT_FIELD`.
  expect(() => assertAcceptedFact({ ...accepted, status: 'new' })).toThrow('UNKNOWN_ACCEPTED_FACT_FIELD');
});
