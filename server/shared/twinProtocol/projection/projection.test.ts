/*
 * Runs whole histories of facts through `projectFact` and looks at the state or at the code of the
 * refusal. `team` holds the state and completes each fact as a server would; `teamWithRow` and
 * `teamAtWork` prepare common beginnings. Times matter: a fact is received at 10:00 unless a test
 * says otherwise, and the prepared claim ends at 10:05.
 */
import { expect, test } from 'vitest';
import type { FactPayloads, FactType, TwinProjection } from '../../records/twins.ts';
import { createFact, createProjection, factContentHash, projectFact } from '../index.ts';

/**
 * Both share the instance name, so tests that tell them apart depend on the member.
 */
const ANN = { memberId: 'ann', instanceId: 'desk', kind: 'user' };
const BEN = { memberId: 'ben', instanceId: 'desk', kind: 'user' };

interface Circumstances {
  at?: string;
  actor?: typeof ANN;
  entityKey?: string;
  baseVersion?: number;
  factId?: string;
}

/** A team at work: each call tells one fact; a refused one changes nothing. */
function team() {
  let state = createProjection();
  let told = 0;
  return {
    get state(): TwinProjection {
      return state;
    },
    get row() {
      return state.entities['orders:r1']!;
    },
    // A refused call throws inside `projectFact`, before `state` is assigned. The number for the
    // default `factId` is used up all the same, while `seq` isn't, so the next fact still follows
    // without a gap.
    tell<Type extends FactType>(type: Type, payload: FactPayloads[Type], given: Circumstances = {}) {
      const { at = '10:00:00Z', actor = ANN, entityKey = 'orders:r1', factId = `f${++told}` } = given;
      // Without a base version this is undefined, and spreading it adds no member to the fact at
      // all.
      const base = given.baseVersion && { baseVersion: given.baseVersion };
      const fact = createFact({
        ...{ protocolVersion: 1, factId, twinId: 't1', type, shellReleaseId: 'sha256:1', entityKey, ...base },
        ...{ actor, occurredAt: '2027-01-01T09:00:00Z', payload },
      });
      // `receivedAt` is what leases are measured by. `occurredAt` stays at 09:00 for all facts, so
      // the tests would notice if it were used instead.
      const added = { companyId: 'c1', seq: state.seq + 1, receivedAt: `2027-01-01T${at}` };
      state = projectFact(state, { ...fact, ...added, contentHash: factContentHash(fact) });
    },
  };
}

const lease = (requestId: string, until = '10:05:00Z') => ({ requestId, leaseUntil: `2027-01-01T${until}` });
const work = { actionKey: 'check', idempotent: true };

function teamWithRow() {
  const one = team();
  one.tell('row.created', { values: { title: 'Chairs', note: null } });
  return one;
}

/** A row with two requests, of which the first is claimed until 10:05. */
function teamAtWork(idempotent = true) {
  const one = teamWithRow();
  one.tell('execution.requested', { ...work, idempotent }, { factId: 'A' });
  one.tell('execution.requested', { ...work, idempotent }, { factId: 'B' });
  one.tell('execution.claimed', lease('A'), { baseVersion: 1 });
  return one;
}

test('a row takes changes of the version that it has, and none after its end', () => {
  const one = teamWithRow();
  expect(one.row).toMatchObject({ version: 1, values: { title: 'Chairs', note: null } });
  one.tell('row.values_updated', { values: { title: null, count: 2 } }, { baseVersion: 1, actor: BEN });
  // The `note` that was null from the start remains, as `merged` drops only the nulls among the
  // changes.
  expect(one.row).toMatchObject({
    version: 2,
    values: { note: null, count: 2 },
    updatedBy: BEN,
    createdBy: ANN,
  });
  // A deep copy, to show that neither refusal below leaves a trace.
  const before = structuredClone(one.state);
  expect(() => one.tell('row.deleted', {}, { baseVersion: 1 })).toThrow('BASE_VERSION_CONFLICT');
  const spawn = { tableKey: 'orders', rowKey: 'r1', values: {} };
  // The spawned row would get the key `orders:r1`, which is taken. That refuses the whole
  // transition, so `count` must not become 3 either.
  expect(() => one.tell('row.transitioned', { set: { count: 3 }, spawn }, { baseVersion: 2 })).toThrow(
    'ENTITY_ALREADY_EXISTS',
  );
  expect(one.state).toEqual(before);
  // An empty `set` is still a change: the row goes from version 2 to 3, which the deletion below
  // has to name.
  one.tell('row.transitioned', { set: {}, spawn: { ...spawn, tableKey: 'bills' } }, { baseVersion: 2 });
  expect(one.state.entities['bills:r1']).toMatchObject({ tableKey: 'bills', version: 1 });
  one.tell('row.deleted', {}, { baseVersion: 3 });
  expect(one.row).toMatchObject({ deleted: true, values: { count: 2 } });
  // A deleted row remains in `entities` and so keeps its key from being used again.
  expect(() => one.tell('row.created', { values: {} })).toThrow('ENTITY_ALREADY_EXISTS');
});

test('facts follow each other without gaps', () => {
  const one = teamWithRow();
  const [before, after] = [createProjection(), one.state];
  const fact = createFact({
    ...{ protocolVersion: 1, factId: 'f', twinId: 't1', type: 'shell.activated', shellReleaseId: 'sha256:2' },
    ...{
      entityKey: 'shell',
      actor: ANN,
      occurredAt: '2027-01-01T09:00:00Z',
      payload: { releaseId: 'sha256:2' },
    },
  });
  const accepted = {
    ...fact,
    companyId: 'c',
    receivedAt: fact.occurredAt,
    contentHash: factContentHash(fact),
  };
  // The state is at seq 1, so 1 would repeat a fact and 3 would skip one.
  for (const seq of [1, 3])
    expect(() => projectFact(after, { ...accepted, seq })).toThrow('FACT_SEQUENCE_MISMATCH');
  // Activating a shell changes no collection, only the sequence and the active release.
  expect(projectFact(before, { ...accepted, seq: 1 })).toEqual({
    ...before,
    seq: 1,
    activeShellReleaseId: 'sha256:2',
  });
});

test('one device works at a row until its claim ends', () => {
  const one = teamAtWork();
  const claim = (id: string, given: Circumstances) =>
    one.tell('execution.claimed', lease(id, '11:00:00Z'), given);
  // Even the holder can't claim again while the lease runs.
  expect(() => claim('A', { baseVersion: 1 })).toThrow('EXECUTION_ALREADY_CLAIMED');
  expect(() => claim('B', { baseVersion: 1, actor: BEN })).toThrow('EXECUTION_ALREADY_CLAIMED');
  // Requests and claims don't touch the row, which is still at version 1. The lease of A is over
  // at 10:05, so the wrong base version is the only obstacle.
  expect(() => claim('B', { baseVersion: 2, at: '10:05:00Z' })).toThrow('BASE_VERSION_CONFLICT');
  // A lease until 11:00 that arrives at 11:00 has no time left.
  expect(() => claim('B', { baseVersion: 1, at: '11:00:00Z' })).toThrow('EXECUTION_LEASE_EXPIRED');
  const end = { requestId: 'A', resultFactIds: [] };
  expect(() => one.tell('execution.completed', end, { actor: BEN })).toThrow('EXECUTION_CLAIM_LOST');
  expect(() => one.tell('execution.completed', end, { at: '10:05:00Z' })).toThrow('EXECUTION_CLAIM_LOST');
  // The first moment at which A's lease no longer counts. B is idempotent, so the leftover claim
  // is simply replaced.
  claim('B', { baseVersion: 1, actor: BEN, at: '10:05:00Z' });
  expect(one.state.claims['orders:r1']).toMatchObject({ requestId: 'B', actor: BEN });
});

test('work that may be done only once is not repeated when a claim has run out', () => {
  const one = teamAtWork(false);
  const claimB = () =>
    one.tell('execution.claimed', lease('B', '11:00:00Z'), { baseVersion: 1, at: '10:06:00Z' });
  // The lease ran out at 10:05, a minute before, so the refusal comes from `idempotent` being
  // false and not from a live claim.
  expect(claimB).toThrow('EXECUTION_REVIEW_REQUIRED');
});

test('an end that is told twice counts once', () => {
  const one = teamAtWork();
  const end = { requestId: 'A', resultFactIds: ['f1'] };
  // One millisecond before the lease ends, and with another kind of actor, which must count
  // neither here nor for the repeat.
  one.tell('execution.completed', end, { at: '10:04:59.999Z', actor: { ...ANN, kind: 'agent' } });
  const { seq, ...before } = one.state;
  one.tell('execution.completed', end);
  // The repeat is accepted as a fact, so `seq` moves on, but nothing else does.
  expect(one.state).toEqual({ ...before, seq: seq + 1 });
  expect(one.state.claims).toEqual({});
  for (const other of [{ actor: BEN }, {}]) {
    // Each round differs from the stored end in one thing only: first the member with the same
    // results, then the results with the same member. Neither is a repeat, and the claim is gone.
    const ids = other.actor ? ['f1'] : [];
    expect(() => one.tell('execution.completed', { ...end, resultFactIds: ids }, other)).toThrow(
      'EXECUTION_CLAIM_LOST',
    );
  }
});

test('a request is cancelled by who asked, and later by who works on it', () => {
  const one = teamAtWork();
  const cancel = (requestId: string, given?: Circumstances) =>
    one.tell('execution.cancelled', { requestId }, given);
  expect(() => cancel('B', { actor: BEN })).toThrow('EXECUTION_NOT_CANCELLABLE');
  // At 10:06 the claim has run out. Ann asked for A herself, but that no longer helps once it has
  // been claimed.
  expect(() => cancel('A', { at: '10:06:00Z' })).toThrow('EXECUTION_NOT_CANCELLABLE');
  cancel('B');
  // B was never claimed, so cancelling it must leave the row's claim to A.
  expect(one.state.claims['orders:r1']).toMatchObject({ requestId: 'A' });
  cancel('A');
  expect(one.state.requests.A).toMatchObject({ status: 'cancelled', cancellationReason: '' });
  expect(() => one.tell('execution.claimed', lease('A'), { baseVersion: 1 })).toThrow(
    'EXECUTION_NOT_CLAIMABLE',
  );
});

test('what was withdrawn keeps its key', () => {
  const one = team();
  const page = { title: 'Prices', content: 'All' };
  // Every plain object inherits something called `constructor`. A lookup that didn't insist on own
  // properties would find it and refuse the first publication.
  const prices = { entityKey: 'knowledge:constructor' };
  one.tell('knowledge.published', page, prices);
  one.tell('knowledge.revised', { ...page, content: 'New' }, { ...prices, baseVersion: 1 });
  one.tell('knowledge.withdrawn', { reason: 'old' }, { ...prices, baseVersion: 2 });
  expect(one.state.knowledge['constructor']).toMatchObject({
    version: 3,
    content: 'New',
    status: 'withdrawn',
  });
  expect(() => one.tell('knowledge.published', page, prices)).toThrow('KNOWLEDGE_ALREADY_EXISTS');
  const file = { entityKey: 'artifact:a1' };
  one.tell('artifact.published', { name: 'a.pdf', sha256: 'a'.repeat(64), size: 1 }, file);
  one.tell('artifact.withdrawn', {}, { ...file, baseVersion: 1 });
  // The version is right this time, as the withdrawal made it 2. The status alone refuses it.
  expect(() => one.tell('artifact.withdrawn', {}, { ...file, baseVersion: 2 })).toThrow(
    'BASE_VERSION_CONFLICT',
  );
});
