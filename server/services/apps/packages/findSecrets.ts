import { createHash } from 'node:crypto';
import { TOKENS } from '../../../shared/keys/index.ts';
import type { SecretFinding } from '../../../shared/records/appPackages.ts';

/** A text of an app and where it stands. */
export interface LabelledText {
  label: string;
  text: string;
}

/** What may follow the name of a field and make its value a secret. */
const FIELD = /(?:api[_-]?key|apikey|token|secret|password)["']?\s*[:=]\s*["']?([^\s"',\]}]{8,})/gi;
/** A name for what keys begin and end with isn't one yet. */
export const PRIVATE_KEY: [kind: string, pattern: RegExp] = [
  'Private Key',
  /-----BEGIN (?:[A-Z]+ ){0,3}PRIVATE KEY(?: BLOCK)?-----(?=(?:[^-]|-(?!----)){0,300}[A-Za-z\d+/]{40})(?:[^-]|-(?!----)){0,20000}-----END [A-Z ]{1,40}-----/g,
];
const PATTERNS: [kind: string, pattern: RegExp][] = [
  PRIVATE_KEY,
  ['API Key', /sk-[\w-]{16,}/g],
  ['AWS Key', /AKIA[A-Z0-9]{16}/g],
  ['Bearer Token', /Bearer\s+[\w.~+/=-]{10,}/g],
  ['secret-field', FIELD],
  // `https://user:password@host`
  ['secret-field', /:\/\/[^\s/:@]*:([^\s/@]+)@/g],
  ['Access Token', TOKENS],
];
/** In JSON and YAML. Whoever looks for these has to see whether the value is more than a word. */
export const IN_DATA: typeof PATTERNS = [
  [
    'secret-field',
    /(?:password|passwd|passphrase|pwd|token|secret(?:[_-]?(?:access[_-]?)?key)?)["']?[^\S\r\n]*:[^\S\r\n]*(?:"((?:[^"\\\s]|\\.){8,500})"|'([^'\s]{8,500})'|([^\s"'&*|>{[][^\s,}\]]{7,499}))/gi,
  ],
  // Variables of a program, as lists of YAML hold them.
  [
    'secret-field',
    /^[^\S\r\n]*-[^\S\r\n]+["']?\w*(?:password|passwd|passphrase|pwd|token|secret(?:_access)?(?:_key)?)=([^\s"']{8,500})/gim,
  ],
];
/** Programs have many names for their keys. Whoever looks for these has to see whether the value looks like one. */
export const IN_FILES: typeof PATTERNS = [
  ...PATTERNS,
  ['secret-field', /(?:key|pass|pwd|credentials?)["']?\s*[:=]\s*["']?([^\s"',\]}]{20,})/gi],
];
export const SHORTEST_SECRET = 8;
const LONGEST_PREVIEW = 120;
const LONG_LINE = 2000;

export function findSecrets(texts: LabelledText[], patterns = PATTERNS): SecretFinding[] {
  return texts.flatMap(({ label, text }) => {
    const found = new Map<string, SecretFinding>();
    for (const [kind, pattern] of patterns) {
      for (const match of text.matchAll(pattern)) {
        const value = (match.slice(1).find(Boolean) ?? match[0]).trim();
        if (value.length < SHORTEST_SECRET || found.has(value)) continue;
        const masked = maskSecret(value);
        const preview = lineAround(text, match.index, match[0].length)
          .replace(value, () => masked)
          .slice(0, LONGEST_PREVIEW);
        const id = createHash('md5').update(`${label}:${value}`).digest('hex').slice(0, 12);
        found.set(value, { id, file: label, kind, value, masked, preview });
      }
    }
    return [...found.values()];
  });
}

/** Of a line without end, as tools write them, what stands around. */
function lineAround(text: string, index: number, length: number): string {
  const before = text.slice(Math.max(0, index - LONG_LINE), index);
  const start = before.lastIndexOf('\n') + 1;
  const isEndless = start === 0 && before.length === LONG_LINE;
  const [after = ''] = text.slice(index + length, index + length + LONGEST_PREVIEW).split('\n', 1);
  return (
    before.slice(isEndless ? -LONGEST_PREVIEW / 2 : start) +
    text.slice(index, index + length) +
    after
  ).trim();
}

const maskSecret = (value: string): string =>
  value.length <= SHORTEST_SECRET ? `${value.slice(0, 2)}***` : `${value.slice(0, 4)}***${value.slice(-2)}`;
