import { isRecord } from '../../../shared/isRecord.ts';
import { redactCliText } from './redact.ts';

const MAX_SUMMARY = 1200;

/** What the official tools tell of a failure. */
export interface OfficialError {
  errcode?: unknown;
  type?: string;
  message?: string;
  subtype?: string;
  missing_scopes?: string[];
  hint?: string;
  console_url?: string;
  consoleUrl?: string;
}

/** The record that a tool has printed, also when it says other things around it. Each member may be missing. */
export function parseJsonOutput<Answer extends object>(stdout: string): Partial<Answer> {
  const answer = findJson(stdout);
  return isRecord(answer) ? (answer as Partial<Answer>) : {};
}

function findJson(stdout: string): unknown {
  const text = stdout.trim();
  const inner = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1);
  for (const candidate of [text, inner]) {
    const value = tryParse(candidate);
    if (value !== undefined) return value;
  }
  const line = text.split(/\r?\n/).findLast(isJsonStart);
  if (!line) throw new Error('CLI returned no JSON result');
  return JSON.parse(line);
}

/**
 * The last error that a tool reports as JSON, on one line or on several. The WeCom tool prints it where its results
 * go, and what the platform has refused as `errcode` and `errmsg`.
 */
export function officialCliError(stderr: string, stdout = ''): OfficialError | null {
  for (const output of [stderr, stdout]) {
    const lines = output.split(/\r?\n/);
    for (let start = lines.length - 1; start >= 0; start--) {
      if (!isJsonStart(lines[start]!)) continue;
      const rest = lines.slice(start).join('\n');
      const report = tryParse(lines[start]!) ?? tryParse(rest.slice(0, rest.lastIndexOf('}') + 1));
      const error = isRecord(report) && errorIn(report);
      if (error) return error;
    }
  }
  return null;
}

export function cliErrorSummary(stderr: string, stdout: string, official: OfficialError | null): string {
  const said = official
    ? [
        official.message || official.subtype || 'Official CLI authorization failure',
        Array.isArray(official.missing_scopes) &&
          official.missing_scopes.length > 0 &&
          `missing_scopes: ${official.missing_scopes.join(', ')}`,
        official.hint,
      ]
        .filter(Boolean)
        .join(' | ')
    : [stderr, stdout].join('\n');
  return redactCliText(said).slice(0, MAX_SUMMARY);
}

const isJsonStart = (line: string) => line.trimStart().startsWith('{');

function tryParse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

function errorIn({ error, errcode, errmsg }: Record<string, unknown>): OfficialError | null {
  if (isRecord(error)) return error;
  return errcode ? { errcode, message: `${errmsg || 'Refused'} (${errcode})` } : null;
}
