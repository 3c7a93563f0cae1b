/*
 * Turns a query into SQL conditions with bound values and fetches one page of threads through the
 * helper. The folder is settled first, because it decides which mail counts: the folder's own, or
 * else whatever `isAmongMail` admits. Conditions on the thread and on a message travel separately,
 * since those on a message must all hold for one and the same message. Each condition carries its
 * values in the order of its placeholders.
 */
import { holdsText } from '../../../shared/likePattern.ts';
import type { SpecialUse } from '../../../shared/records/mail.ts';
import { isAmongMail } from '../database/places.ts';
import type { MailHelper } from '../helper/index.ts';
import { cursorDecode, cursorEncode } from './cursor.ts';
import type { Condition, ThreadListRow } from './findThreads.ts';
import { FOLDER_NAMES, parseSearch, type Search, searchError } from './parseSearch.ts';

export interface ThreadQuery {
  accountId?: string;
  accountIds?: string[];
  folderId?: string;
  specialUse?: SpecialUse;
  query?: string;
  cursor?: string | null;
  limit?: unknown;
}

export interface ThreadListPage {
  items: ThreadListRow[];
  nextCursor: string | null;
}

/** One page of threads, the latest first. */
export async function listThreads(helper: MailHelper, options: ThreadQuery): Promise<ThreadListPage> {
  // An empty list of accounts matches nothing, and the answer comes before the search text is even
  // parsed; a missing list means every account.
  if (options.accountIds?.length === 0) return { items: [], nextCursor: null };
  // Missing, zero or unreadable limits become 50, and the rest is held between 1 and 100: -3 gives
  // 1, 500 gives 100.
  const limit = Math.min(Math.max(Math.trunc(Number(options.limit)) || 50, 1), 100);
  const search = parseSearch(options.query);
  const folder = folderOf(options, search);
  const message = [...search.text.map(containsText), ...search.filters.flatMap(messageCondition)];
  // What is found must be among the mail, too, and not another message of its thread.
  if (message.length > 0 && !folder) message.push([isAmongMail('m')]);
  const rows = await helper.findThreads({
    thread: [...accountConditions(options), placeCondition(folder), ...readCondition(search)],
    message,
    folder,
    cursor: cursorDecode(options.cursor),
    limit: limit + 1,
  });
  // One row more than the page was asked for: with a limit of 2, a third row proves that another
  // page follows, and the cursor then names the second.
  const items = rows.slice(0, limit);
  const last = rows.length > limit && items.at(-1);
  return { items, nextCursor: last ? cursorEncode({ updatedAt: last.updated_at, id: last.id }) : null };
}

function accountConditions({ accountId, accountIds }: ThreadQuery): Condition[] {
  const conditions: Condition[] = [];
  if (accountId) conditions.push(['t.account_id = ?', accountId]);
  if (accountIds) {
    // The whole list is bound as one JSON value, so the SQL stays the same however many accounts
    // there are.
    conditions.push(['t.account_id IN (SELECT value FROM json_each(?))', JSON.stringify(accountIds)]);
  }
  return conditions;
}

/** What is asked of the listed folder `f`, if there is one. */
function folderOf({ folderId, specialUse }: ThreadQuery, { filters }: Search): Condition | undefined {
  const name = filters.find(({ operator }) => operator === 'in')?.value.toLowerCase();
  if (name && (folderId || specialUse)) throw searchError('folderTwice');
  if (folderId && specialUse) throw searchError('folderAndUse');
  const use = specialUse ?? (name && FOLDER_NAMES[name]);
  // A name from `in:` has passed the parser, but `specialUse` comes straight from the caller and
  // is checked here.
  if (use && !Object.values(FOLDER_NAMES).includes(use)) throw searchError('badUse');
  if (folderId) return ['f.id = ?', folderId];
  return use ? ['f.special_use = ?', use] : undefined;
}

/** Some message of the thread lies in the folder; without one, among the user's mail. */
function placeCondition(folder: Condition | undefined): Condition {
  const messages = 'SELECT 1 FROM mail_messages m';
  if (!folder) return [`EXISTS (${messages} WHERE m.thread_id = t.id AND ${isAmongMail('m')})`];
  const [isFolder, ...values] = folder;
  return [
    `EXISTS (${messages} JOIN mail_places p ON p.message_id = m.id JOIN mail_folders f ON f.id = p.folder_id
       WHERE m.thread_id = t.id AND ${isFolder})`,
    ...values,
  ];
}

/**
 * `is:read` asks something of the whole thread: a single unread message rules it out. `is:unread`
 * needs just one such message and is therefore a message condition.
 */
function readCondition({ filters }: Search): Condition[] {
  const asksForRead = filters.some(
    ({ operator, value }) => operator === 'is' && value.toLowerCase() === 'read',
  );
  return asksForRead
    ? [['NOT EXISTS (SELECT 1 FROM mail_messages u WHERE u.thread_id = t.id AND u.is_read = 0)']]
    : [];
}

function messageCondition({ operator, value }: Search['filters'][number]): Condition[] {
  switch (operator) {
    case 'from':
      return [contains('m.from_json', value)];
    case 'to':
      return [contains('m.to_json', value)];
    case 'subject':
      return [contains('m.subject', value)];
    case 'has':
      return [['m.has_attachments = 1']];
    case 'is': {
      const marks: Record<string, Condition[]> = {
        unread: [['m.is_read = 0']],
        starred: [['m.is_starred = 1']],
      };
      // `read` has no entry, because `readCondition` deals with it.
      return marks[value.toLowerCase()] ?? [];
    }
    case 'before':
      // The named day itself is left out here but included by `after`, so `after:2024-05-01
      // before:2024-05-02` covers exactly one UTC day.
      return [['m.message_date < ?', `${value}T00:00:00.000Z`]];
    case 'after':
      return [['m.message_date >= ?', `${value}T00:00:00.000Z`]];
    case 'in':
      return [];
  }
}

/** The beginning of a word, which the index knows, or any part of the text, as Chinese words are. */
function containsText(term: string): Condition {
  // Inside the quotes, FTS operators such as AND or * are plain text; doubled quotes keep the term
  // from ending early, and the star outside makes it a prefix.
  const indexed: Condition = [
    'm.rowid IN (SELECT rowid FROM mail_fts WHERE mail_fts MATCH ?)',
    `"${term.replaceAll('"', '""')}"*`,
  ];
  const ways = [indexed, holdsText(['m.subject', 'm.text_body', 'm.addresses'], term.toLowerCase())];
  return [ways.map(([sql]) => sql).join(' OR '), ...ways.flatMap(([, ...values]) => values)];
}

const contains = (column: string, word: string): Condition => holdsText([column], word.toLowerCase());
