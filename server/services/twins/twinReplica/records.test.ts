/*
 * Checks that the text `TwinRecords` makes in pieces equals the canonical text of its whole
 * projection: when empty, after facts, and after some were taken back.
 */
import { expect, test } from 'vitest';
import type { AcceptedFact } from '../../../shared/records/twins.ts';
import { canonicalStringify, createProjection } from '../../../shared/twinProtocol/index.ts';
import { TwinRecords } from './records.ts';

const told = (seq: number, fact: object) =>
  ({
    ...{ seq, factId: `f${seq}`, twinId: 't', companyId: 'c', shellReleaseId: 'r', contentHash: '' },
    ...{ actor: { memberId: 'ann', instanceId: 'i', kind: 'user' }, receivedAt: '2027-01-01T10:00:00Z' },
    ...fact,
  }) as AcceptedFact;
/**
 * Objects list the keys 9 and 10 by number, but sorted as text 10 comes first. The values add a
 * character of two bytes, an escaped quote and a null.
 */
const row = (seq: number, key: string) =>
  told(seq, {
    type: 'row.created',
    entityKey: `offers:${key}`,
    payload: { values: { 10: 'ä', 9: '"', a: null } },
  });

test('the text that is stored is that of the whole state, after every fact and after taking one back', async () => {
  const records = new TwinRecords(createProjection());
  const isWhole = async () =>
    expect(String(await records.toText())).toBe(canonicalStringify(records.toProjection()));
  await isWhole();
  for (const [at, key] of ['b', 'constructor', 'a', '9', '10'].entries()) records.apply(row(at + 1, key));
  await isWhole();
  const before = String(await records.toText());
  const takeBack = [
    records.apply(told(6, { type: 'row.deleted', entityKey: 'offers:a', baseVersion: 1, payload: {} })),
    records.apply(told(7, { type: 'shell.activated', entityKey: 'shell', payload: { releaseId: 'r2' } })),
    records.apply(row(8, 'new')),
  ];
  await isWhole();
  // The last fact was number 8, so only number 9 would be taken.
  expect(() => records.apply(row(8, 'late'))).toThrow('FACT_SEQUENCE_MISMATCH');
  // Newest first, as each undo restores the state that its own fact had found.
  for (const undo of takeBack.reverse()) undo();
  expect(String(await records.toText())).toBe(before);
});
