import type { Readable } from 'node:stream';

const KEPT_CHARACTERS = 8000;
const TOLD_LINES = 20;
const TOLD_CHARACTERS = 2000;

/** Reads outputs to their end and keeps the last of it; the answer gives the last lines so far. */
export function keepLastWords(streams: (Readable | null)[]): () => string {
  let tail = '';
  for (const stream of streams) {
    const decoder = new TextDecoder(process.platform === 'win32' ? 'gbk' : 'utf-8');
    stream?.on('data', (chunk: Buffer) => {
      // Cut anew each time: a program may print without end, and without a line break.
      tail = (tail + decoder.decode(chunk, { stream: true })).slice(-KEPT_CHARACTERS);
    });
  }
  return () => {
    const lines = tail.split(/\r?\n/).filter(line => line.trim());
    const fits = lines.length <= TOLD_LINES && lines.join('\n').length <= TOLD_CHARACTERS;
    // The places that an error has passed would push out what it is: the first one is enough.
    const told = fits ? lines : lines.filter((line, at) => !(isPlace(line) && isPlace(lines[at - 1] ?? '')));
    return told.slice(-TOLD_LINES).join('\n').slice(-TOLD_CHARACTERS);
  };
}

const isPlace = (line: string): boolean => /^\s+at /.test(line);
