/*
 * Runs searches against a real mail base filled with a few messages, and checks the parser's
 * refusals and unquoting directly. The messages are inserted once and then only read, so the tests
 * share them and don't depend on each other's order. Expected results are thread ids joined by
 * spaces, which checks the sorting along with the matching.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addMailAccount, openMailBase } from '../../../../testing/mail.ts';
import { listThreads, type ThreadQuery } from './listThreads.ts';
import { parseSearch } from './parseSearch.ts';

let base: ReturnType<typeof openMailBase>;

/** Messages with their thread and folder; the subject names them. */
const MESSAGES = [
  {
    id: 'plan',
    thread: 't1',
    from: 'Ann Lee',
    text: 'The harvest of 100% apples',
    date: '2024-05-01',
    read: 1,
  },
  { id: 'plan2', thread: 't1', from: 'Bob', text: 'Pears, say "no"', date: '2024-05-03', starred: 1 },
  {
    id: 'report',
    thread: 't2',
    from: 'Cy',
    text: '今天天气很好',
    date: '2024-05-02',
    folder: '\\Trash',
    read: 1,
  },
  { id: 'daily', thread: 't3', from: 'Cy', text: 'x', date: '2024-04-01', folder: '\\Trash', read: 1 },
  { id: 'daily2', thread: 't3', from: 'Cy', text: 'y', date: '2024-04-02', files: 1, read: 1 },
  {
    id: 'other',
    thread: 't4',
    from: 'Ann Lee',
    text: 'pears',
    date: '2024-01-01',
    account: 'mail-2',
    read: 1,
  },
  { id: 'spam', thread: 't5', from: 'Dee', text: 'x', date: '2023-01-03', folder: '\\Junk' },
  { id: 'begun', thread: 't6', from: 'Dee', text: 'x', date: '2023-01-02', folder: '\\Drafts', isKept: true },
  {
    id: 'kept',
    thread: 't7',
    from: 'Dee Mu\u0308ller',
    text: 'Die U\u0308bersicht',
    date: '2023-01-01',
    folder: '\\All',
    read: 1,
  },
];

beforeAll(async () => {
  base = openMailBase();
  for (const id of ['mail-1', 'mail-2']) addMailAccount(base, { id, email: id });
  const { store } = base;
  // Each folder's id equals its special use, so a test can pass `\\Trash` as a `folderId`. All the
  // folders belong to `mail-1`.
  for (const use of ['\\Inbox', '\\Trash', '\\Junk', '\\Drafts', '\\All'])
    store.run(
      "INSERT INTO mail_folders (id, account_id, path, name, special_use) VALUES (?, 'mail-1', ?, '', ?)",
      use,
      use,
      use,
    );
  // Whatever a message leaves out takes the default here: unread, unstarred, without files, in the
  // inbox of `mail-1`.
  for (const [index, message] of MESSAGES.entries()) {
    const {
      id,
      thread,
      from,
      text,
      account = 'mail-1',
      read = 0,
      starred = 0,
      files = 0,
      folder = '\\Inbox',
      isKept = false,
    } = message;
    const date = `${message.date}T00:00:00.000Z`;
    // A later message of the same thread moves `updated_at` on, so the messages of a thread must
    // be listed oldest first. For t1, plan sets 2024-05-01 and plan2 then 2024-05-03.
    store.run(
      `INSERT INTO mail_threads (id, account_id, created_at, updated_at) VALUES (?, ?, '', ?)
       ON CONFLICT (id) DO UPDATE SET updated_at = excluded.updated_at`,
      thread,
      account,
      date,
    );
    store.run(
      `INSERT INTO mail_messages (id, account_id, message_key, thread_id, subject, from_json, text_body, addresses,
         message_date, is_read, is_starred, has_attachments, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, '', '')`,
      id,
      account,
      id,
      thread,
      id,
      JSON.stringify([{ name: from, address: 'x@example.org' }]),
      text,
      from,
      date,
      read,
      starred,
      files,
    );
    // Messages of `mail-2` get no folder at all, yet t4 is expected wherever no folder is asked
    // for. A kept draft lies in `\\All` as well and must still stay hidden there.
    for (const place of account === 'mail-1' ? [folder, ...(isKept ? ['\\All'] : [])] : [])
      store.run(
        "INSERT INTO mail_message_folders (message_id, folder_id, uid, last_seen_at) VALUES (?, ?, ?, '')",
        id,
        place,
        index + 1,
      );
  }
});
afterAll(() => base.close());

async function found(query: string | ThreadQuery): Promise<string> {
  const options = typeof query === 'string' ? { query } : query;
  return (await listThreads(base.helper, options)).items.map(({ id }) => id).join(' ');
}

// Without a folder, trash, junk and drafts stay out: `is:unread` finds t1 but neither t5 nor t6.
// `before:2024-04-02` misses t3, because daily is in the trash and daily2 dates from that very
// day. `is:read` misses t1, where plan2 is unread. The `%` and `_` cases check that LIKE wildcards
// are taken literally.
test.each([
  ['', 't1 t3 t4 t7'],
  ['from:dee', 't7'],
  ['from:dee in:junk', 't5'],
  ['from:dee in:drafts', 't6'],
  ['from:"ann lee" harv', 't1'],
  ['from:"ann lee" pears', 't4'],
  ['FROM:CY', 't3'],
  ['from:müller Übersicht', 't7'],
  ['is:unread', 't1'],
  ['is:read', 't3 t4 t7'],
  ['is:starred', 't1'],
  ['has:attachment', 't3'],
  ['subject:daily', 't3'],
  ['in:INBOX', 't1 t3'],
  ['in:trash', 't2 t3'],
  ['天气 in:trash', 't2'],
  ['after:2024-05-01 before:2024-05-02', 't1'],
  ['before:2024-04-02', 't4 t7'],
  ['100%', 't1'],
  ['subject:pl_n', ''],
  ['AND ( * -x', ''],
  ['"\\"no\\""', 't1'],
  ['"harvest of"', 't1'],
  ['arvest pples', 't1'],
  ['nothing', ''],
])('"%s" finds %s', async (query, threads) => {
  expect(await found(query)).toBe(threads);
});

// The second column is a part of the message the user gets. `constructor:x` guards against names
// inherited from Object, and the repeated filter makes 500 parts.
test.each([
  ['re: hello', 're:'],
  ['subject:', 'needs a value'],
  ['has:pdf', 'only attachment'],
  ['is:flagged', 'read, unread or starred'],
  ['in:Outbox', 'in:Outbox'],
  ['before:2024-13-01', '2024-13-01'],
  ['after:2024-02-30', '2024-02-30'],
  ['in:inbox in:sent', 'one folder'],
  ['a "b', 'not closed'],
  ['constructor:x', 'constructor:'],
  ['from:a '.repeat(500), 'at most 100'],
])('refuses "%s"', (query, reason) => {
  // Two checks are needed: one for the code and status that callers see, one for the wording.
  const refused = expect.objectContaining({ code: 'MAIL_SEARCH_INVALID', status: 400 });
  expect(() => parseSearch(query)).toThrow(refused);
  expect(() => parseSearch(query)).toThrow(reason);
});

// The source doubles each backslash, so the parser sees `a\b` and keeps it, while `\\` inside the
// quotes becomes a single one.
test('reads quotes and backslashes', () => {
  expect(parseSearch('"re: x" a\\b "c\\"d" from:"A \\\\ B"')).toEqual({
    text: ['re: x', 'a\\b', 'c"d'],
    filters: [{ operator: 'from', value: 'A \\ B' }],
  });
});

test('chooses accounts and folders, and turns pages', async () => {
  expect(await found({ accountId: 'mail-2' })).toBe('t4');
  expect(await found({ accountIds: ['mail-1'] })).toBe('t1 t3 t7');
  // The lone quote would be refused if it were parsed; the empty account list answers first.
  expect(await found({ accountIds: [], query: '"' })).toBe('');
  // t3 counts although only its older message lies in the trash.
  expect(await found({ folderId: '\\Trash' })).toBe('t2 t3');
  await expect(found({ folderId: '\\Trash', query: 'in:inbox' })).rejects.toThrow('not both');
  const first = await listThreads(base.helper, { limit: 2 });
  expect(first.items).toMatchObject([
    { id: 't1', message_count: 2, unread_count: 1, is_starred: 1, latest_message_id: 'plan2' },
    { id: 't3', has_attachments: 1 },
  ]);
  // The second page is full as well, but no third row follows, so there is no further cursor.
  const { items, nextCursor } = await listThreads(base.helper, { limit: 2, cursor: first.nextCursor });
  expect([items.map(({ id }) => id), nextCursor]).toEqual([['t4', 't7'], null]);
  // Each of these must be refused rather than quietly start again at the first page.
  for (const cursor of ['x', 'e30', 'WzEsMl0']) await expect(found({ cursor })).rejects.toThrow('no place');
});
