import { existsSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import type { McpServerEntry } from '../records/runtime.ts';
import { isKeyName, isKeyVariable } from './keyNames.ts';
import { findTokens } from './tokens.ts';

/** Where a key lies or who fills it in is no secret. */
export const isPlain = (value: string): boolean =>
  /^(?:true|false|none|\$\{?\w+\}?|%\w+%|\{\{.*\}\}|(?:~|\.{1,2})[\\/].*|.*\.(?:pem|key|crt|json|txt|env))$/i.test(
    value,
  ) ||
  (isAbsolute(value) && existsSync(value));

/** `--api-key x`, `key=x`, `X-Api-Key: x` and `"apiKey": "x"`, wherever they stand in a text; of the value, the beginning. */
const NAMED =
  /(?<![\w./-])(-{0,2}[a-z][\w.-]*)(?=(=["']?|["']?\s*:\s*["']?|\s+(?!-))((?<=")[^"]{1,99}|(?<=')[^']{1,99}|(?:(?:basic|bearer)\s+)?[^\s"',;&}]{1,99}))/dgi;
/** So many names of keys are looked at within the value of another one: strangers write texts that hold nothing else. */
const MOST_WITHIN = 4;
/** `https://user:password@host` */
const LOGIN = /:\/\/[^\s/:@]*:([^\s/]+)@/dg;
/** In other texts, names of styles look like these, and websites show some to everybody. */
const SHORT_KEY = /(?<![\w-])(sk-[\w-]{16,}|AIza[\w-]{35}|eyJ[\w-]+\.eyJ[\w-]+\.[\w-]+)/dg;
/** Some servers know their users by an address that nobody can guess. */
const SECRET_PLACE = /\/((?=[\w=-]*[a-z])(?=[\w=-]*[A-Z])(?=[\w=-]*\d)[\w=-]{24,})(?=[/?#]|$)/dg;

/** A long row of letters and digits, in an argument that says nothing of what it is. */
const LONG_ROW = /(?<![\w./@-])(?=[A-Za-z]*\d)(?=\d*[A-Za-z])[A-Za-z\d]{20,}(?![\w./-])/g;

/** Also in the arguments of a server, as in `-e SHOP_KEY_2=x`. */
const namesKey = (name: string, value: string): boolean =>
  isKeyName(name) || (/^[A-Z][A-Z\d_]*$/.test(name) && isKeyVariable(name, value));

type Span = [start: number, end: number];

function namedKeysIn(text: string): Span[] {
  const spans: Span[] = [];
  let [outerEnd, within] = [0, 0];
  for (const { 1: name = '', 2: sign = '', 3: value = '', indices } of text.matchAll(NAMED)) {
    const isKey = sign.trim() === '' ? name.startsWith('-') && isKeyName(name) : namesKey(name, value);
    if (!isKey) continue;
    const [start, known] = indices![3]!;
    within = start < outerEnd ? within + 1 : 0;
    if (within > MOST_WITHIN) continue;
    const end = endOfValue(text, start, known);
    outerEnd = Math.max(outerEnd, end);
    spans.push([start, end]);
  }
  return spans;
}

function endOfValue(text: string, start: number, known: number): number {
  const quote = text[start - 1];
  const rest = quote === '"' ? /[^"]*/y : quote === "'" ? /[^']*/y : /[^\s"',;&}]*/y;
  rest.lastIndex = known;
  rest.test(text);
  return rest.lastIndex;
}

function keysIn(text: string, isAddress: boolean): Span[] {
  const named = namedKeysIn(text);
  const others = [LOGIN, SHORT_KEY, ...(isAddress ? [SECRET_PLACE] : [])].flatMap(pattern =>
    [...text.matchAll(pattern)].map(({ indices }) => indices![1]!),
  );
  const tokens = findTokens(text).map(({ index, value }): Span => [index, index + value.length]);
  return [...named, ...others, ...tokens];
}

/** The text without its keys, but for those about which the author has decided. */
export function withoutKeysIn(
  text: string,
  isDecided: (value: string) => boolean,
  isAddress = false,
): string {
  const keys = keysIn(text, isAddress).filter(span => {
    const value = text.slice(...span);
    return !isPlain(value) && !isDecided(value);
  });
  let result = '';
  let done = 0;
  for (const [start, end] of keys.toSorted(([one], [other]) => one - other)) {
    result += text.slice(done, Math.max(done, start));
    done = Math.max(done, end);
  }
  return result + text.slice(done);
}

/**
 * An MCP server as others may know it: without the keys in its arguments and its address, but for those about which the
 * author has decided. Everything else stays.
 */
export function withoutKeys(
  { command, args, url, ...server }: McpServerEntry,
  isDecided: (value: string) => boolean,
): McpServerEntry {
  const mayStay = (value: string) => isPlain(value) || isDecided(value);
  const portable = (text: string, isAddress?: boolean) => withoutKeysIn(text, isDecided, isAddress);

  function portableArgument(arg: string, at: number): string {
    const flag = args![at - 1] ?? '';
    if (/^-[\w.-]+$/.test(flag) && isKeyName(flag) && !arg.startsWith('-')) return mayStay(arg) ? arg : '';
    const [, name = '', value = ''] = /^(-{0,2}[a-z][\w.-]*)=(.*)$/is.exec(arg) ?? [];
    if (namesKey(name, value) && !mayStay(value)) return `${name}=`;
    const isId = /id$/i.test(name || flag);
    return portable(isId ? arg : arg.replace(LONG_ROW, row => (mayStay(row) ? row : '')));
  }

  return {
    ...server,
    ...(typeof command === 'string' && { command: portable(command) }),
    ...(typeof url === 'string' && { url: portable(url, true) }),
    ...(Array.isArray(args) && { args: args.map((arg, at) => portableArgument(String(arg), at)) }),
  };
}
