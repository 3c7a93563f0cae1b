/*
 * Keeps the projection, the state that follows from all facts so far, and takes it one fact
 * further. `projectFact` checks the fact and its place in the sequence, lets `judgeFact` name the
 * changes and puts them into a copy. To build a state, start from `createProjection` and feed the
 * facts in order, each result into the next call.
 */
import { isRecord } from '../../isRecord.ts';
import type { TwinProjection } from '../../records/twins.ts';
import { assertAcceptedFact, PROTOCOL_VERSION } from '../facts.ts';
import { fail } from '../protocolError.ts';
import { type Collection, judgeFact, type RecordChange, type RecordIn, type TwinState } from './judgeFact.ts';

export { type Collection, judgeFact, type RecordChange, type TwinState } from './judgeFact.ts';

export const COLLECTIONS: Collection[] = [
  'entities',
  'requests',
  'claims',
  'responsibilities',
  'knowledge',
  'artifacts',
];

export const createProjection = (): TwinProjection => ({
  protocolVersion: PROTOCOL_VERSION,
  seq: 0,
  activeShellReleaseId: null,
  entities: {},
  requests: {},
  claims: {},
  responsibilities: {},
  knowledge: {},
  artifacts: {},
});

/** The state after one more fact. The one that is given stays as it is; both share what the fact doesn't touch. */
export function projectFact(current: TwinProjection, input: unknown): TwinProjection {
  const fact = assertAcceptedFact(input);
  // A new projection has seq 0, so its first fact must be 1. After that, a repeated number is
  // refused just like a gap.
  if (!isRecord(current) || fact.seq !== current.seq + 1) fail('FACT_SEQUENCE_MISMATCH');
  // A shallow copy: the collections are still those of `current`, so they may only be replaced,
  // never written into.
  const next = { ...current, seq: fact.seq };
  // The facts are judged against `current`, and all changes are known before the first is applied.
  // A refusal therefore throws without a half-made state.
  for (const change of judgeFact(stateOf(current), fact)) applyChange(next, change);
  if (fact.type === 'shell.activated') next.activeShellReleaseId = fact.payload.releaseId;
  return next;
}

/** Any text may be a key, also `constructor`. */
const stateOf =
  (projection: TwinProjection): TwinState =>
  <Of extends Collection>(collection: Of, key: string) =>
    Object.hasOwn(projection[collection], key) ? (projection[collection][key] as RecordIn<Of>) : undefined;

function applyChange(projection: TwinProjection, { collection, key, record }: RecordChange): void {
  // Builds a new collection without the key, then puts the record back if there is one. Changing
  // the old object in place would alter the projection the caller still holds.
  const { [key]: _, ...others } = projection[collection] as Record<string, unknown>;
  Object.assign(projection, { [collection]: record ? { ...others, [key]: record } : others });
}
