import { readdirSync, rmSync, type Stats, statSync } from 'node:fs';
import { join } from 'node:path';
import { unlessGone } from '../disk/fileFacts.ts';

export const MAX_SEGMENT_BYTES = 2 * 1024 * 1024;
export const MAX_ATTEMPT_BYTES = 8 * 1024 * 1024;
const MAX_ATTEMPTS_PER_COMPONENT = 5;
export const MAX_LINE_CHARS = 4000;

/** A line that a program has printed, or that was noted about it. */
export interface LogRecord {
  appId: string;
  componentId: string;
  runId: string;
  attempt: number;
  /** Counts the lines of one attempt. */
  seq: number;
  timestamp: string;
  stream: 'stdout' | 'stderr' | 'host';
  text: string;
  /** The program has ended; nothing follows. */
  terminal?: boolean;
  [member: string]: unknown;
}

/** A part of the log of one attempt. */
export interface Segment {
  file: string;
  stats: Stats;
  /** As folder and file are called. */
  componentId: string;
  runId: string;
  attempt: number;
}

/** An id as part of a path. */
export function safeName(id: string): string {
  const name = id.replace(/[^\w.-]/g, '_');
  if (name === '' || name === '.' || name === '..') throw new Error('非法日志组件或运行 ID');
  return name;
}

/** The files of one program, or of all of them. */
export function listSegments(logs: string, componentId?: string): Segment[] {
  const list = (folder: string) => unlessGone(() => readdirSync(folder)) ?? [];
  const components = componentId ? [safeName(componentId)] : list(logs);
  return components.flatMap(component =>
    list(join(logs, component)).flatMap(name => {
      const [, runId, attempt] = /^(.+)-(\d+)\.\d+\.jsonl$/.exec(name) ?? [];
      const file = join(logs, component, name);
      const stats = runId && unlessGone(() => statSync(file));
      return stats ? [{ file, stats, componentId: component, runId: runId!, attempt: Number(attempt) }] : [];
    }),
  );
}

/** The files of each attempt, the newest attempt first. */
export function groupByAttempt(segments: Segment[]): Segment[][] {
  const keyOf = ({ componentId, runId, attempt }: Segment) => `${componentId}/${runId}-${attempt}`;
  return [...Map.groupBy(segments, keyOf).values()].sort((one, other) => newest(other) - newest(one));
}

export const newest = (segments: Segment[]): number =>
  Math.max(...segments.map(({ stats }) => stats.mtimeMs));

/** Removes the logs of all but the newest attempts of a program. */
export function prune(logs: string, componentId: string): void {
  const old = groupByAttempt(listSegments(logs, componentId)).slice(MAX_ATTEMPTS_PER_COMPONENT);
  for (const { file } of old.flat()) rmSync(file, { force: true });
}
