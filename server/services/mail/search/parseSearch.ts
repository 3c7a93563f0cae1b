/*
 * Splits the search text into free terms and `name:value` filters, and refuses what it can't read
 * with a 400 that says why. Tokens are cut first with their quotes still on, so that a quoted
 * `"re: x"` stays a term while a bare `re:` is taken for an operator. Quotes and escapes are
 * removed after that, and each filter's value is checked last.
 */
import { t } from '../../../i18n/index.ts';
import type { SpecialUse } from '../../../shared/records/mail.ts';
import { Refusal } from '../../../shared/refusal.ts';

export interface Search {
  /** Every one of them has to be found. */
  text: string[];
  filters: { operator: Operator; value: string }[];
}

const OPERATORS = ['from', 'to', 'subject', 'has', 'is', 'before', 'after', 'in'] as const;
type Operator = (typeof OPERATORS)[number];

/** The database understands no condition that has too many parts. */
const MAX_PARTS = 100;

/** The folders that `in:` knows. */
export const FOLDER_NAMES: Record<string, SpecialUse> = {
  inbox: '\\Inbox',
  drafts: '\\Drafts',
  sent: '\\Sent',
  junk: '\\Junk',
  spam: '\\Junk',
  archive: '\\Archive',
  all: '\\All',
  trash: '\\Trash',
};

/** Reads what the user types into the search box, such as `from:"Ann Lee" is:unread harvest`. */
export function parseSearch(input = ''): Search {
  const search: Search = { text: [], filters: [] };
  const tokens = tokensOf(input);
  // Counted before any token is read, so terms and filters share the one limit.
  if (tokens.length > MAX_PARTS) throw searchError('tooLong', { count: String(MAX_PARTS) });
  for (const token of tokens) {
    const [, name, rawValue = ''] = /^([a-z]+):(.*)$/is.exec(token) ?? [];
    if (name === undefined) {
      const term = unquote(token);
      // A bare `""` is dropped silently, whereas `from:""` is refused for its missing value.
      if (term) search.text.push(term);
    } else {
      search.filters.push(readFilter(name.toLowerCase(), unquote(rawValue)));
    }
  }
  if (search.filters.filter(({ operator }) => operator === 'in').length > 1) throw searchError('twoFolders');
  return search;
}

export function searchError(reason: string, params?: Record<string, string>): Refusal {
  return new Refusal(400, t(`mail.search.${reason}`, params), { code: 'MAIL_SEARCH_INVALID' });
}

/** The parts between white space; a quoted stretch may stand anywhere in one, and stays quoted. */
function tokensOf(input: string): string[] {
  const tokens: string[] = [];
  let token = '';
  let isQuoted = false;
  let isEscaped = false;
  for (const character of input) {
    if (!isQuoted && !isEscaped && /\s/.test(character)) {
      tokens.push(token);
      token = '';
      continue;
    }
    token += character;
    // The quote is judged by the state the previous character left, so `isEscaped` must be updated
    // after it. In `\\"` the second backslash is itself escaped, and the quote counts.
    if (character === '"' && !isEscaped) isQuoted = !isQuoted;
    isEscaped = character === '\\' && !isEscaped;
  }
  if (isQuoted) throw searchError('openQuote');
  // Runs of white space leave empty tokens behind, which are filtered out.
  return [...tokens, token].filter(Boolean);
}

/**
 * The outer quotes go first, then the escapes: `"c\"d"` becomes `c"d`. A backslash before any
 * other character stays, as in `a\b`.
 */
function unquote(token: string): string {
  return token
    .replace(/^"/, '')
    .replace(/"$/, '')
    .replace(/\\(["\\])/g, '$1');
}

function readFilter(operator: string, value: string): Search['filters'][number] {
  if (!isOperator(operator)) throw searchError('unknownOperator', { operator });
  if (!value) throw searchError('noValue', { operator });
  const word = value.toLowerCase();
  if (operator === 'has' && word !== 'attachment') throw searchError('badHas');
  if (operator === 'is' && !['read', 'unread', 'starred'].includes(word)) throw searchError('badIs');
  // An own-property check, since a plain lookup would also find inherited names such as
  // `constructor`.
  if (operator === 'in' && !Object.hasOwn(FOLDER_NAMES, word)) throw searchError('badIn', { value });
  if ((operator === 'before' || operator === 'after') && !isDay(value))
    throw searchError('badDate', { value });
  // The value keeps the case in which it was typed; whoever compares it has to lower it.
  return { operator, value };
}

const isOperator = (name: string): name is Operator => (OPERATORS as readonly string[]).includes(name);

/**
 * A day past the end of its month may parse by rolling over, 2024-02-30 to 2024-03-01; comparing
 * the result with the input catches that.
 */
function isDay(value: string): boolean {
  const time = /^\d{4}-\d{2}-\d{2}$/.test(value) ? Date.parse(`${value}T00:00:00.000Z`) : Number.NaN;
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(value);
}
