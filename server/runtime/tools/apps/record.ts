import type { AuthoredApp } from './types.ts';

type Files = Record<string, string>;
/** Stands in the record of an app for a file that isn't quoted. */
interface LongFile {
  characters: number;
}

const MAX_QUOTED = 2000;
const MAX_QUOTED_TOTAL = 10_000;

/** An app as its agent reads it. Long files, most of which tools have written, are only named with their size. */
export function asText({ runtimeFiles, components, ...others }: AuthoredApp): string {
  let room = MAX_QUOTED_TOTAL;
  const quote = (files: Files) =>
    Object.fromEntries(
      Object.entries(files).map(([path, text]): [string, string | LongFile] => {
        const isLong = text.length > Math.min(MAX_QUOTED, room);
        if (!isLong) room -= text.length;
        return [path, isLong ? { characters: text.length } : text];
      }),
    );
  // Long answers are cut at their end: the sources, which agents have written themselves, come last.
  const sources = { components: quote(components), runtimeFiles: quote(runtimeFiles) };
  return JSON.stringify({ ...others, ...sources }, null, 2);
}

/** One of its files, whole. */
export function readFile({ components, runtimeFiles }: AuthoredApp, path: string): string {
  const text = { ...runtimeFiles, ...components }[path];
  if (text === undefined) throw new Error(`no such file in the record of the app: ${path}`);
  return text;
}

/** Components as an agent sends them back: those that it has read by their size alone stay as they are. */
export function withLongFiles(sent: unknown, stored: Files): unknown {
  if (typeof sent !== 'object' || sent === null) return sent;
  const isNamed = (path: string, source: unknown) =>
    typeof source === 'object' && source !== null && 'characters' in source && Object.hasOwn(stored, path);
  return Object.fromEntries(
    Object.entries(sent).map(([path, source]) => [path, isNamed(path, source) ? stored[path] : source]),
  );
}
