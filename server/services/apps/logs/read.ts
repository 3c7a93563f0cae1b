/*
 * Answers questions about the logs of an app from its segment files. `queryLogs` filters the
 * segments, takes a summary of each, and joins those whose times overlap into blocks. Since blocks
 * follow each other in time, their counts alone tell which ones a page touches, and `readLines`
 * sorts and cuts just these. `listAttempts` goes another way and looks at the last record of each
 * segment. Both rely on ISO timestamps, which sort as text in the order of time.
 */
import { readFileSync } from 'node:fs';
import { learnOnce, unlessGone } from '../disk/fileFacts.ts';
import { groupByAttempt, type LogRecord, listSegments, newest, type Segment, safeName } from './segments.ts';

const DEFAULT_LIMIT = 200;
const MAX_LIMIT = 1000;

/** Which lines are wanted. */
export interface LogQuery {
  componentId?: string;
  runId?: string;
  attempt?: number;
  stream?: string;
  /** How many of them are known already. */
  after?: number;
  limit?: number;
  /** False: from the first one on; else the newest. */
  tail?: boolean;
}

export interface LogPage {
  entries: LogRecord[];
  /**
   * To be passed as `after` next time, with the same filters, since it counts matching lines.
   */
  nextCursor: number;
  truncated: boolean;
}

/** What is known of a file without its lines. */
interface Summary {
  counts: Record<string, number>;
  /**
   * Earliest timestamp, or empty when the file has no readable line; `findBlocks` then drops the
   * segment.
   */
  first: string;
  last: string;
  end?: LogRecord;
}

/** Segments whose lines may alternate. */
interface Block {
  segments: Segment[];
  count: number;
  last: string;
}

/**
 * A page of the log, in the order of time. Only the files are read in which its lines stand; of the others it knows how
 * many they hold.
 */
export function queryLogs(logs: string, query: LogQuery): LogPage {
  // Missing, zero or unreadable gives 200, -5 gives 1, and 5000 gives 1000.
  const limit = Math.min(Math.max(Math.trunc(Number(query.limit)) || DEFAULT_LIMIT, 1), MAX_LIMIT);
  const after = Math.max(Math.trunc(Number(query.after)) || 0, 0);
  const blocks = findBlocks(logs, query);
  const total = blocks.reduce((sum, { count }) => sum + count, 0);
  const left = Math.max(total - after, 0);
  const size = Math.min(limit, left);
  const isTail = query.tail !== false;
  // With 40 lines, `after` 10 and limit 7, the tail starts at 33 and moves the cursor to 40;
  // otherwise the page starts at 10 and the cursor moves to 17. Both are truncated, as 30 were
  // left.
  const start = isTail ? total - size : after;
  return {
    entries: size > 0 ? readLines(blocks, start, start + size, query.stream) : [],
    nextCursor: after + (isTail ? left : size),
    truncated: left > size,
  };
}

function findBlocks(logs: string, { componentId, runId, attempt, stream }: LogQuery): Block[] {
  // Segments carry the run id as it stands in the file name, so the wanted one must be changed the
  // same way.
  const run = runId && safeName(runId);
  // The sorting by first timestamp is what lets the loop below compare with the latest block
  // alone.
  const found = listSegments(logs, componentId)
    .filter(segment => (!run || segment.runId === run) && (!attempt || segment.attempt === attempt))
    .map(segment => ({ segment, summary: summaryOf(segment) }))
    .filter(({ summary }) => summary.first)
    .sort((one, other) => compare(one.summary.first, other.summary.first));
  const blocks: Block[] = [];
  for (const { segment, summary } of found) {
    const { counts, first, last } = summary;
    const count = stream ? (counts[stream] ?? 0) : Object.values(counts).reduce((sum, each) => sum + each, 0);
    const block = blocks.at(-1);
    // Equal times join a block too, because `inOrder` must settle ties across files. Spans 1–5,
    // 3–4 and 5–7 make one block; 8–9 opens another.
    if (!block || first > block.last) blocks.push({ segments: [segment], count, last });
    else {
      block.segments.push(segment);
      block.count += count;
      // A segment may end before an earlier one does: after 1–5 and 3–4 the block must still end
      // at 5.
      if (last > block.last) block.last = last;
    }
  }
  return blocks;
}

function readLines(blocks: Block[], start: number, end: number, stream?: string): LogRecord[] {
  const lines: LogRecord[] = [];
  let position = 0;
  for (const { segments, count } of blocks) {
    if (position < end && position + count > start) {
      const records = segments.flatMap(readSegment).filter(record => !stream || record.stream === stream);
      // Positions are relative to the block: if it starts at 10, a page from 12 to 15 is `slice(2,
      // 5)`. Sorting must come first, as the files are read one after another.
      const wanted = records.sort(inOrder).slice(Math.max(start - position, 0), end - position);
      lines.push(...wanted);
    }
    // Skipped blocks count as well, or later positions would shift.
    position += count;
  }
  return lines;
}

function summaryOf(segment: Segment): Summary {
  return learnOnce(segment.file, segment.stats, 'log', () => {
    const summary: Summary = { counts: {}, first: '', last: '' };
    const records = readSegment(segment);
    summary.end = records.at(-1);
    for (const { stream, timestamp } of records) {
      summary.counts[stream] = (summary.counts[stream] ?? 0) + 1;
      // An empty text sorts before any timestamp, so `first` needs its own test for emptiness;
      // `last` doesn't.
      if (!summary.first || timestamp < summary.first) summary.first = timestamp;
      if (timestamp > summary.last) summary.last = timestamp;
    }
    return summary;
  });
}

/** Half a line, which a full disk may leave, is passed over. */
function readSegment({ file }: Segment): LogRecord[] {
  // The file may have been pruned since it was listed; it then counts as empty.
  const text = unlessGone(() => readFileSync(file, 'utf8')) ?? '';
  return text.split('\n').flatMap(line => {
    try {
      return line ? [JSON.parse(line) as LogRecord] : [];
    } catch {
      return [];
    }
  });
}

const compare = (one: string, other: string): number => (one < other ? -1 : Number(one > other));

/**
 * Many lines share a millisecond. Within one start `seq` decides, so that pages neither repeat nor
 * skip lines.
 */
const inOrder = (one: LogRecord, other: LogRecord): number =>
  compare(one.timestamp, other.timestamp) ||
  compare(one.componentId, other.componentId) ||
  compare(one.runId, other.runId) ||
  one.attempt - other.attempt ||
  one.seq - other.seq;

/** The starts of one program, or of all, the newest first. */
export function listAttempts(logs: string, componentId?: string) {
  return groupByAttempt(listSegments(logs, componentId)).map(segments => {
    const [{ componentId, runId, attempt }] = segments as [Segment];
    // Segments come in the order of the folder listing, which needn't be that of their numbers, so
    // the last records are compared.
    const last = segments
      .flatMap(segment => readSegment(segment).at(-1) ?? [])
      .sort(inOrder)
      .at(-1);
    // Without a readable line the start counts as not ended, with `lastSeq` 0 and no timestamp.
    return {
      componentId,
      runId,
      attempt,
      mtimeMs: newest(segments),
      terminal: last?.terminal === true,
      lastSeq: last?.seq ?? 0,
      timestamp: last?.timestamp ?? null,
    };
  });
}
