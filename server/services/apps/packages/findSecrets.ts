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
const PATTERNS: [kind: string, pattern: RegExp][] = [
  ['API Key', /sk-[\w-]{16,}/g],
  ['AWS Key', /AKIA[A-Z0-9]{16}/g],
  ['Bearer Token', /Bearer\s+[\w.~+/=-]{10,}/g],
  ['secret-field', FIELD],
  // `https://user:password@host`
  ['secret-field', /:\/\/[^\s/:@]*:([^\s/@]+)@/g],
  ['Access Token', TOKENS],
];
/** Programs have many names for their keys. Whoever looks for these has to see whether the value looks like one. */
export const IN_FILES: typeof PATTERNS = [
  ...PATTERNS,
  ['secret-field', /(?:key|pass|pwd|credentials?)["']?\s*[:=]\s*["']?([^\s"',\]}]{20,})/gi],
];
export const SHORTEST_SECRET = 8;
const LONGEST_PREVIEW = 120;

export function findSecrets(texts: LabelledText[], patterns = PATTERNS): SecretFinding[] {
  return texts.flatMap(({ label, text }) => {
    const found = new Map<string, SecretFinding>();
    for (const [kind, pattern] of patterns) {
      for (const match of text.matchAll(pattern)) {
        const value = (match[1] ?? match[0]).trim();
        if (value.length < SHORTEST_SECRET || found.has(value)) continue;
        const masked = maskSecret(value);
        const preview = lineAround(text, match.index)
          .slice(0, LONGEST_PREVIEW)
          .replace(value, () => masked);
        const id = createHash('md5').update(`${label}:${value}`).digest('hex').slice(0, 12);
        found.set(value, { id, file: label, kind, value, masked, preview });
      }
    }
    return [...found.values()];
  });
}

function lineAround(text: string, index: number): string {
  const end = text.indexOf('\n', index);
  return text.slice(text.lastIndexOf('\n', index) + 1, end < 0 ? undefined : end).trim();
}

const maskSecret = (value: string): string =>
  value.length <= SHORTEST_SECRET ? `${value.slice(0, 2)}***` : `${value.slice(0, 4)}***${value.slice(-2)}`;
