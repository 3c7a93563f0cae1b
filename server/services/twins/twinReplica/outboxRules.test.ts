/*
 * Checks what becomes of changes in the outbox when they are refused or when others have changed
 * the same row. The first table covers `standings`, which says for each item whether it may go
 * out; the second covers `meet`, which gives changes a new base version or marks them as late; the
 * third covers `withoutLate`, which keeps what can still go out. Small builders make facts and
 * items, so each case lists only what matters to it.
 */
import { expect, test } from 'vitest';
import type { OutboxItem } from '../../../models/twins/outbox.ts';
import type { TwinFact, TwinRow, TwinValues } from '../../../shared/records/twins.ts';
import { meet, withoutLate } from './meeting.ts';
import { standings } from './standing.ts';

/**
 * The id stays empty because `asItems` gives each item its own.
 */
const fact = (type: string, entityKey: string, payload: object = {}, baseVersion?: number) =>
  ({ factId: '', type, entityKey, payload, baseVersion }) as TwinFact;
/**
 * By default a change of `offers:a`, made on version 1.
 */
const update = (values: TwinValues, baseVersion = 1, key = 'offers:a') =>
  fact('row.values_updated', key, { values }, baseVersion);
/**
 * One fact that touches two rows: it moves `offers:a` on and makes `orders:new`, the key being
 * table and row joined by a colon.
 */
const spawning = fact('row.transitioned', 'offers:a', {
  set: {},
  spawn: { tableKey: 'orders', rowKey: 'new', values: { title: 'New' } },
});

/**
 * Stops only the row concerned and what depends on it, whereas `NOT_ALLOWED` below holds up the
 * whole outbox.
 */
const LATE = 'BASE_VERSION_CONFLICT';
type Case = [fact: TwinFact, status: string, error?: string];
/**
 * The position serves as the id, so that items within a case stay distinct. An error that is left
 * out becomes null.
 */
const asItems = (cases: Case[]) =>
  cases.map(
    ([given, status, error = null], at) =>
      ({
        ...{ factId: String(at), fact: given, status, error },
        isForbidden: error === 'FORBIDDEN',
      }) as unknown as OutboxItem,
  );

// Items stand in outbox order, each with the standing expected for it. Order alone doesn't decide:
// in the fourth case `offers:b` waits although the refused change comes after it. The kind of fact
// matters as well: in the first, a request for work on the stopped row waits, while the completion
// of work there is next.
test.each<[string, [...Case, standing: string][]]>([
  [
    'a late change stops its row alone',
    [
      [update({ a: 1 }), 'accepted', '', 'sent'],
      [update({ a: 2 }), 'conflict', LATE, 'stopped'],
      [update({ b: 1 }), 'pending', '', 'waiting'],
      [update({ a: 1 }, 1, 'offers:b'), 'pending', '', 'next'],
      [fact('execution.requested', 'offers:a'), 'pending', '', 'waiting'],
      [fact('execution.completed', 'offers:a'), 'pending', '', 'next'],
      [fact('knowledge.revised', 'knowledge:a'), 'pending', '', 'next'],
    ],
  ],
  [
    'and the row that it was to make, with what follows from that one',
    [
      [spawning, 'conflict', LATE, 'stopped'],
      [update({ a: 1 }, 1, 'orders:new'), 'pending', '', 'waiting'],
      [update({ a: 1 }, 1, 'orders:old'), 'pending', '', 'next'],
    ],
  ],
  [
    'a change that waits stops what it was to make',
    [
      [update({ a: 2 }), 'conflict', LATE, 'stopped'],
      [spawning, 'pending', '', 'waiting'],
      [fact('execution.requested', 'orders:new'), 'pending', '', 'waiting'],
    ],
  ],
  [
    'a change that is refused for another reason stops everything',
    [
      [update({ a: 2 }), 'conflict', LATE, 'stopped'],
      [update({ a: 2 }, 1, 'offers:b'), 'pending', '', 'waiting'],
      [fact('row.created', 'offers:c'), 'conflict', 'NOT_ALLOWED', 'refused'],
      [fact('execution.completed', 'offers:d'), 'pending', '', 'waiting'],
    ],
  ],
  [
    'what another member has left stops its own rows',
    [
      [update({ a: 2 }), 'conflict', 'MEMBER_CHANGED', 'stopped'],
      [update({ b: 1 }), 'pending', '', 'waiting'],
      [update({ a: 1 }, 1, 'offers:b'), 'pending', '', 'next'],
    ],
  ],
  [
    'what the member may not do stops nothing but what it was to make',
    [
      [update({ a: 2 }), 'conflict', 'FORBIDDEN', 'stopped'],
      [update({ b: 1 }), 'pending', '', 'next'],
      [fact('row.created', 'offers:c'), 'conflict', 'FORBIDDEN', 'stopped'],
      [update({ b: 1 }, 1, 'offers:c'), 'pending', '', 'waiting'],
    ],
  ],
])('%s', (_name, cases) => {
  const items = asItems(cases.map(([given, status, error]) => [given, status, error]));
  // Compared by position, so there must be one standing for each item, in the order of the items.
  expect([...standings(items).values()]).toEqual(cases.map(each => each[3]));
});

const row = (version: number, values: TwinValues, deleted = false) =>
  ({ version, values, deleted }) as TwinRow;
/**
 * The common start: this device knew version 1 with these values, and others have written both
 * fields since.
 */
const seen = { version: 1, seen: { title: 'Tents', state: 'draft' }, news: new Set(['title', 'state']) };

// Each pair expected is the new base version and whether the change is too late. A change whose
// base already fits gives no pair. In the second case the row is at version 2: "Red" would replace
// the unseen "Blue", so it is late with the known version 1 and doesn't count as a version. The
// amount then fits its base 2 and is left out, and "Pink" is late again, which makes two pairs for
// three items.
test.each<[string, object, Case[], [number | undefined, boolean][]]>([
  [
    'other fields: all go out in their order on the row as it is',
    { now: row(3, { title: 'Tents', state: 'ready' }) },
    [
      [update({ title: 'Red' }, 1), 'pending'],
      [update({ amount: 1 }, 2), 'pending'],
    ],
    [
      [3, false],
      [4, false],
    ],
  ],
  [
    'another value in the same field: too late, and the others follow without it',
    { now: row(2, { title: 'Blue', state: 'draft' }) },
    [
      [update({ title: 'Red' }, 1), 'pending'],
      [update({ amount: 1 }, 2), 'pending'],
      [update({ title: 'Pink' }, 3), 'pending'],
    ],
    [
      [1, true],
      [1, true],
    ],
  ],
  [
    'the same wish, and a value that is as before: nobody is overruled',
    { now: row(2, { title: 'Red', state: 'draft' }) },
    [[update({ title: 'Red', state: 'ready' }, 1), 'pending']],
    [[2, false]],
  ],
  [
    'a field that a colleague has emptied',
    { now: row(2, { title: 'Tents' }) },
    [
      [update({ amount: 1 }, 1), 'pending'],
      [update({ state: 'ready' }, 2), 'pending'],
    ],
    [
      [2, false],
      [1, true],
    ],
  ],
  ['a row that is gone', { now: row(2, {}, true) }, [[update({ amount: 1 }, 1), 'pending']], [[1, true]]],
  [
    'a deletion of a row that has changed',
    { now: row(2, { title: 'Tents', state: 'draft', amount: 2 }) },
    [[fact('row.deleted', 'offers:a', {}, 1), 'pending']],
    [[1, true]],
  ],
  [
    'a value that went back by itself, as after a restored backup: the change goes out',
    { now: row(2, { title: 'Old', state: 'ready' }), news: new Set(['state']) },
    [[update({ title: 'Red' }, 5), 'pending']],
    [[2, false]],
  ],
  [
    'what is on its way counts',
    { now: row(2, { title: 'Tents', state: 'ready' }) },
    [
      [update({ title: 'Red' }, 2), 'accepted'],
      [update({ amount: 1 }, 2), 'pending'],
    ],
    [[3, false]],
  ],
])('changes meet: %s', (_name, meeting, cases, expected) => {
  // The case is spread last so that it can replace the shared `news`, as the one about the backup
  // does.
  const met = meet({ key: 'offers:a', ...seen, ...meeting }, asItems(cases));
  expect(met.map(each => [each.fact.baseVersion, each.isLate])).toEqual(expected);
});

// The fact, the fields that are too late, and the payload that remains. With `title` late, an
// update of title and amount still sends the amount; a transition that also makes a row is held
// back as a whole.
test.each([
  [update({ title: 'Red', amount: 1 }), ['title'], { values: { amount: 1 } }],
  [update({ title: 'Red' }), ['title'], undefined],
  [
    fact('row.transitioned', 'offers:a', { set: { title: 'Red', amount: 1 } }, 1),
    ['title'],
    { set: { amount: 1 } },
  ],
  [
    fact('row.transitioned', 'offers:a', { ...spawning.payload, set: { title: 'Red', amount: 1 } }, 1),
    ['title'],
    undefined,
  ],
  [fact('row.deleted', 'offers:a', {}, 1), null, undefined],
])('of %j, too late in %j, goes out: %j', (given, lateFields, payload) => {
  // For a change that can't go out the answer is null, which the optional access turns into
  // undefined.
  expect(withoutLate({ fact: given, lateFields })?.payload).toEqual(payload);
});
