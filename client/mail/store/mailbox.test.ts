// @vitest-environment jsdom
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import type {
  MailAccount,
  MailFolder,
  MailThread,
  MailThreadSummary,
} from '../../../server/shared/records/mail.ts';
import { api } from '../../shared/api/index.ts';
import { useMailbox } from './index.ts';

/**
 * The mocked api reads both lists at the moment of each call, so a test that reassigns one of them
 * changes what the server answers from then on.
 */
let accounts: Partial<MailAccount>[];
let threads: Partial<MailThreadSummary>[];
const ids = (found: Partial<MailThreadSummary>[]) => found.map(({ id }) => id);
/**
 * numbered(3) gives the ids t0, t1 and t2, so an id also tells the place a thread had at the
 * start.
 */
const numbered = (count: number) => Array.from({ length: count }, (_, at) => ({ id: `t${at}` }));

beforeEach(() => {
  setActivePinia(createPinia());
  accounts = [
    { id: 'a', email: 'a@x.example', enabled: true },
    { id: 'b', email: 'b@x.example', enabled: true },
  ];
  threads = numbered(120);
  // Has to come before the spies below, as it would take them off again; it also drops answers
  // that the last test queued but didn't use up.
  vi.restoreAllMocks();
  vi.spyOn(api, 'getMailAccounts').mockImplementation(async () => ({
    accounts: accounts as MailAccount[],
    faults: [],
  }));
  vi.spyOn(api, 'getMailFolders').mockResolvedValue({ folders: [] });
  vi.spyOn(api, 'getMailDrafts').mockResolvedValue({ drafts: [] });
  // The cursor is an offset written as a string. With 120 threads and a limit of 50, the cursor
  // '50' gives t50 to t99 and the next cursor '100', which gives the last 20 and null.
  vi.spyOn(api, 'getMailThreads').mockImplementation(async ({ cursor, limit = 0 } = {}) => {
    const end = Number(cursor ?? 0) + limit;
    const items = threads.slice(Number(cursor ?? 0), end) as MailThreadSummary[];
    return { items, nextCursor: end < threads.length ? String(end) : null };
  });
});

test('news leaves the user the pages that they have loaded, and only a fresh start begins with the first', async () => {
  const mailbox = useMailbox();
  await mailbox.selectAccount();
  await mailbox.loadThreads({ append: true });
  expect(mailbox.threads).toHaveLength(100);
  // Of 121 threads the user has loaded 100, so the new one at the front pushes t99 off the end of
  // the list, whose length stays as it was.
  threads = [{ id: 'new' }, ...threads];
  await mailbox.refresh();
  expect(ids(mailbox.threads).slice(0, 2)).toEqual(['new', 't0']);
  expect(mailbox.threads).toHaveLength(100);
  // The next page begins at offset 100, which is now t99, and brings the 21 threads that are left.
  await mailbox.loadThreads({ append: true });
  expect(mailbox.threads).toHaveLength(121);
  await mailbox.refresh({ anew: true });
  expect(mailbox.threads).toHaveLength(50);
});

test('a slow answer never replaces what the user has asked for since', async () => {
  const mailbox = useMailbox();
  const slow = Promise.withResolvers<{ items: MailThreadSummary[]; nextCursor: null }>();
  // Only the first search gets the slow promise; the second falls back to the mock that reads the
  // list above.
  vi.mocked(api.getMailThreads).mockReturnValueOnce(slow.promise);
  const first = mailbox.search('first');
  threads = [{ id: 'second' }];
  await mailbox.search('second');
  // The first search is answered after the second has finished, and awaited, so that a late write
  // of t0 would show in the check below.
  slow.resolve({ items: numbered(1) as MailThreadSummary[], nextCursor: null });
  await first;
  expect(ids(mailbox.threads)).toEqual(['second']);
});

test('what is read again never gives way to an older answer, and news waits for no page', async () => {
  const mailbox = useMailbox();
  await mailbox.refresh();
  await mailbox.selectAccount('a');
  // The message is already read, so opening the thread has nothing to mark and only the star tells
  // an old answer from a new one.
  const thread = (isStarred: boolean) =>
    ({ id: 't1', accountId: 'a', messages: [{ id: 'm', isRead: true, isStarred }] }) as MailThread;
  const read = vi.spyOn(api, 'getMailThread').mockResolvedValue({ thread: thread(false) });
  await mailbox.openThread('t1');
  const slow = Promise.withResolvers<{ thread: MailThread }>();
  const slowFolders = Promise.withResolvers<{ folders: MailFolder[] }>();
  read.mockReturnValueOnce(slow.promise);
  vi.mocked(api.getMailFolders).mockReturnValueOnce(slowFolders.promise);
  const first = mailbox.refresh();
  // The first refresh must have taken the slow promise before the second one starts, or the second
  // would get it instead.
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(2));
  read.mockResolvedValue({ thread: thread(true) });
  vi.mocked(api.getMailFolders).mockResolvedValue({ folders: [{ id: 'in', unreadCount: 0 } as MailFolder] });
  await mailbox.refresh();
  // These answers were asked for before those of the second refresh but arrive after them, and say
  // the opposite: no star, and one unread mail.
  slow.resolve({ thread: thread(false) });
  slowFolders.resolve({ folders: [{ id: 'in', unreadCount: 1 } as MailFolder] });
  await first;
  expect(mailbox.thread?.messages[0]?.isStarred).toBe(true);
  expect(mailbox.foldersByAccount.a?.[0]).toMatchObject({ unreadCount: 0 });

  const slowNews = Promise.withResolvers<{ items: MailThreadSummary[]; nextCursor: null }>();
  vi.mocked(api.getMailThreads).mockReturnValueOnce(slowNews.promise);
  threads = [{ id: 'new' }, ...threads];
  const news = mailbox.refresh();
  // Counted before the refresh has come to the list, so that the wait below ends when it has taken
  // the slow answer, and the next page can't get it.
  const listed = vi.mocked(api.getMailThreads).mock.calls.length;
  await vi.waitFor(() => expect(api.getMailThreads).toHaveBeenCalledTimes(listed + 1));
  // Asking for a page makes the pending news outdated, but the list remembers that there was some
  // and reads itself again once the page is in. The page itself starts at offset 50 and can't
  // contain the new thread.
  await mailbox.loadThreads({ append: true });
  // If this late answer still counted, it would empty the list.
  slowNews.resolve({ items: [], nextCursor: null });
  await news;
  // Nobody awaits the second reading that the page sets off, so the check has to be repeated until
  // it is through.
  await vi.waitFor(() => expect(ids(mailbox.threads)[0]).toBe('new'));
});

test('search and filters are one question, and drafts ask nothing', async () => {
  const mailbox = useMailbox();
  await mailbox.search('发票');
  await mailbox.toggleFilter('unread');
  await mailbox.toggleFilter('starred');
  // Gives the query of the latest request for threads, or undefined if there was no request.
  const asked = () => vi.mocked(api.getMailThreads).mock.calls.at(-1)?.[0]?.query;
  expect(asked()).toBe('发票 is:unread is:starred');
  await mailbox.showDrafts();
  // Forgets the calls so far but keeps the mocked answers, so a query found below could only come
  // from clearing the search among the drafts.
  vi.mocked(api.getMailThreads).mockClear();
  await mailbox.clearSearch();
  expect(asked()).toBeUndefined();
});

test('a list that can be read again no longer says why it could not, the drafts included', async () => {
  const mailbox = useMailbox();
  // One store goes through the same failure twice, first with threads listed and then with drafts.
  for (const enter of [mailbox.selectAccount, mailbox.showDrafts]) {
    await enter();
    // Only the next request for accounts fails, so the second refresh succeeds and has to take the
    // message away by itself.
    vi.mocked(api.getMailAccounts).mockRejectedValueOnce(new Error('offline'));
    await mailbox.refresh();
    expect(mailbox.error).toBe('offline');
    await mailbox.refresh();
    expect(mailbox.error).toBe('');
  }
});

test('a thread that could not be read is there as soon as the backend is back', async () => {
  const mailbox = useMailbox();
  const thread = { id: 't1', accountId: 'a', messages: [{ id: 'm', isRead: true }] } as MailThread;
  // The first read fails and later ones succeed. The failed thread stays selected without content,
  // which is why a refresh reads it again and clears the error.
  vi.spyOn(api, 'getMailThread').mockRejectedValueOnce(new Error('away')).mockResolvedValue({ thread });
  await mailbox.openThread('t1');
  expect(mailbox.threadError).toBe('away');
  await mailbox.refresh();
  expect([mailbox.threadError, mailbox.thread]).toEqual(['', thread]);
});

test('one account that fails keeps no other from synchronising, and its error stays', async () => {
  const mailbox = useMailbox();
  await mailbox.refresh();
  // The queued refusal meets the first of the two accounts; the second gets the normal answer set
  // below. The refresh that follows succeeds, and still must not wipe the message.
  const sync = vi.spyOn(api, 'syncMailAccount').mockRejectedValueOnce(new Error('refused'));
  sync.mockResolvedValue({});
  await mailbox.sync();
  await mailbox.refresh();
  expect(sync).toHaveBeenCalledTimes(2);
  expect(mailbox.error).toBe('a@x.example: refused');
});

test('an account that fetches nothing any more says so until it does, wherever its mail is listed', async () => {
  const mailbox = useMailbox();
  // Changes add up: each call starts from the account as the previous call left it, then refreshes
  // and gives the error that is shown.
  const tell = async (change: Partial<MailAccount>) => {
    accounts = [{ ...accounts[0], ...change }, accounts[1]!];
    await mailbox.refresh();
    return mailbox.error;
  };
  const said = 'a@x.example: Check the password';
  expect(await tell({ syncStatus: 'error', lastError: 'Check the password' })).toBe(said);
  // A new attempt has cleared the server's own message, but nothing has been fetched yet, so the
  // store has to keep the old one until the status is idle.
  expect(await tell({ syncStatus: 'syncing', lastError: null })).toBe(said);
  // Account b has no fault, so the message goes while only its mail is listed, and is back with
  // account a.
  await mailbox.selectAccount('b');
  expect(mailbox.error).toBe('');
  await mailbox.selectAccount('a');
  expect(mailbox.error).toBe(said);
  expect(await tell({ syncStatus: 'idle' })).toBe('');
});

test('an open account that is deleted elsewhere gives way to all mail', async () => {
  const mailbox = useMailbox();
  await mailbox.refresh();
  await mailbox.selectAccount('a');
  // Leaves only account b, while a is still the one selected.
  accounts = accounts.slice(1);
  await mailbox.refresh();
  expect(mailbox.scope).toBe('all');
});

test('only unread mail is marked, and what the server refuses keeps the thread open', async () => {
  const mailbox = useMailbox();
  await mailbox.refresh();
  const thread = (isRead: boolean) =>
    ({ id: 't1', accountId: 'a', messages: [{ id: 'm1', isRead, folders: [] }] }) as unknown as MailThread;
  const open = vi.spyOn(api, 'getMailThread').mockResolvedValue({ thread: thread(true) });
  const act = vi.spyOn(api, 'mailAction').mockResolvedValue({ operation: { status: 'queued' } as never });
  await mailbox.openThread('t1');
  expect(act).not.toHaveBeenCalled();
  // The same thread, now with an unread message, so opening it sends one 'read' action for m1.
  open.mockResolvedValue({ thread: thread(false) });
  await mailbox.openThread('t1');
  expect(act).toHaveBeenCalledWith('read', { accountId: 'a', messageIds: ['m1'], value: true });

  // A refusal comes as a normal answer with the status 'failed', not as a rejection, and its
  // last_error becomes the thread's error.
  act.mockResolvedValueOnce({ operation: { status: 'failed', last_error: 'no trash' } as never });
  await mailbox.act('delete');
  expect([mailbox.threadError, mailbox.selectedThreadId]).toEqual(['no trash', 't1']);
  // The queued refusal is used up, so this action is answered with 'queued', which is enough to
  // close the thread.
  await mailbox.act('archive');
  expect(mailbox.selectedThreadId).toBeNull();
});

test('deleting today’s report destroys none of those that lie in the trash', async () => {
  const mailbox = useMailbox();
  await mailbox.selectAccount();
  const at = (id: string, specialUse: string) => ({ id, isRead: true, folders: [{ specialUse }] });
  // One thread holds mail in two places. Deleting without naming a folder takes only the mail
  // outside the trash; if both lay there, both would be sent.
  const messages = [at('old', '\\Trash'), at('new', '\\Inbox')];
  vi.spyOn(api, 'getMailThread').mockResolvedValue({
    thread: { id: 't1', accountId: 'a', messages } as never,
  });
  const act = vi.spyOn(api, 'mailAction').mockResolvedValue({ operation: { status: 'done' } as never });
  await mailbox.openThread('t1');
  await mailbox.act('delete');
  expect(act).toHaveBeenCalledWith('delete', { accountId: 'a', messageIds: ['new'], value: true });
});

test('a listed folder that another program renames gives way to the inbox', async () => {
  const mailbox = useMailbox();
  const folders = [{ id: 'in', specialUse: '\\Inbox' }, { id: 'old' }] as MailFolder[];
  vi.mocked(api.getMailFolders).mockResolvedValue({ folders });
  await mailbox.refresh();
  await mailbox.selectAccount('a');
  await mailbox.selectFolder('old', 'a');
  // A rename looks like one id gone and another one added, so nothing leads from 'old' to 'new'.
  vi.mocked(api.getMailFolders).mockResolvedValue({ folders: [folders[0]!, { id: 'new' } as MailFolder] });
  await mailbox.refresh();
  expect(vi.mocked(api.getMailThreads).mock.calls.at(-1)?.[0]?.folderId).toBe('in');
});
