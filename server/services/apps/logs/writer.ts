import { appendFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { t } from '../../../i18n/index.ts';
import { outputReader } from '../../../shared/programs/output.ts';
import { MASK } from '../../../shared/rules/mask.ts';
import { dataDir } from '../files/folders.ts';
import {
  type LogRecord,
  MAX_ATTEMPT_BYTES,
  MAX_LINE_CHARS,
  MAX_SEGMENT_BYTES,
  prune,
  safeName,
} from './segments.ts';

interface Attempt {
  appId: string;
  componentId: string;
  runId: string;
  /** Which start of the program in this run. */
  attempt?: number;
  /** What it was given and mustn't be read in its log, which agents look through. */
  keys?: string[];
}

/** Shorter ones stand in many words. */
const SHORTEST_KEY = 8;

interface Ending {
  /** With which it has ended, */
  code?: number | null;
  /** or what has ended it. */
  signal?: string | null;
  error?: string;
}

export type LogWriter = ReturnType<typeof createWriter>;

/** Keeps what one start of a program prints. A line that can't be written is lost; the program goes on. */
export function createWriter(start: Attempt) {
  const { appId, componentId, runId } = start;
  const attempt = start.attempt || 1;
  const keys = (start.keys ?? []).filter(key => key.length >= SHORTEST_KEY);
  const withoutKeys = (text: string) => keys.reduce((rest, key) => rest.replaceAll(key, MASK), text);
  const logs = join(dataDir(appId), 'logs');
  const folder = join(logs, safeName(componentId));
  const name = `${safeName(runId)}-${attempt}`;
  mkdirSync(folder, { recursive: true, mode: 0o700 });

  const output = { stdout: openStream(), stderr: openStream() };
  let segment = 1;
  let segmentBytes = 0;
  let attemptBytes = 0;
  let cursor = 0;
  let isFinished = false;
  let isTruncated = false;
  /** Lines for the present segment that are written together. */
  let waiting = '';

  const flush = () => {
    if (!waiting) return;
    const lines = waiting;
    waiting = '';
    try {
      appendFileSync(join(folder, `${name}.${segment}.jsonl`), lines, { mode: 0o600 });
    } catch (error) {
      console.warn('[Apps] A log could not be written:', (error as Error).message);
    }
  };
  /** `isLast`: it is written however much there is already. */
  const add = (stream: LogRecord['stream'], text: string, more: object = {}, isLast = false) => {
    if (isTruncated && !isLast) return;
    const record = {
      appId,
      componentId,
      runId,
      attempt,
      seq: cursor + 1,
      timestamp: new Date().toISOString(),
    };
    const line = `${JSON.stringify({ ...record, stream, text: withoutKeys(text).slice(0, MAX_LINE_CHARS), ...more })}\n`;
    const size = Buffer.byteLength(line);
    if (!isLast && attemptBytes + size > MAX_ATTEMPT_BYTES) {
      isTruncated = true;
      add('host', t('api.apps.logTruncated'), { logTruncated: true }, true);
      return;
    }
    if (segmentBytes > 0 && segmentBytes + size > MAX_SEGMENT_BYTES) {
      flush();
      segment += 1;
      segmentBytes = 0;
    }
    waiting += line;
    segmentBytes += size;
    attemptBytes += size;
    cursor += 1;
  };

  return {
    componentId,
    runId,
    attempt,
    /** How many lines there are. */
    cursor: () => cursor,
    /** Takes what the program has printed, in whatever pieces it comes. */
    append(stream: 'stdout' | 'stderr', chunk: Buffer): number {
      if (!isFinished && !isTruncated) for (const line of output[stream].read(chunk)) add(stream, line);
      flush();
      return cursor;
    },
    /** Notes something about the program. */
    host(text: string, more?: object): number {
      if (!isFinished) add('host', text, more);
      flush();
      return cursor;
    },
    finish({ code, signal, error }: Ending = {}): number {
      if (isFinished) return cursor;
      isFinished = true;
      for (const stream of ['stdout', 'stderr'] as const)
        for (const line of output[stream].end()) add(stream, line);
      const reason = signal || `code ${code ?? 'unknown'}`;
      const ending = { terminal: true, ...(code !== undefined && { code }), ...(signal && { signal }) };
      add('host', error || t('api.apps.programEnded', { reason }), ending, true);
      flush();
      prune(logs, componentId);
      return cursor;
    },
  };
}

/** Makes lines of output; one that doesn't end is handed on in pieces. */
function openStream() {
  const output = outputReader();
  let rest = '';
  return {
    *read(chunk: Buffer): Generator<string> {
      const lines = (rest + output.read(chunk)).split('\n');
      rest = lines.pop()!;
      for (const line of lines) {
        const text = line.replace(/\r$/, '');
        if (text) yield text;
      }
      for (; rest.length > MAX_LINE_CHARS; rest = rest.slice(MAX_LINE_CHARS))
        yield rest.slice(0, MAX_LINE_CHARS);
    },
    end(): string[] {
      rest += output.rest();
      return rest ? [rest] : [];
    },
  };
}
