import type { Readable } from 'node:stream';
import { outputReader } from './output.ts';

const KEPT_CHARACTERS = 8000;
const TOLD_LINES = 20;
const TOLD_CHARACTERS = 2000;

/** Reads outputs to their end and keeps the last of it; the answer gives the last lines so far. */
export function keepLastWords(streams: (Readable | null)[]): () => string {
  let tail = '';
  const readers = streams.map(stream => {
    const reader = outputReader();
    stream?.on('data', (chunk: Buffer) => {
      // Cut anew each time: a program may print without end.
      tail = (tail + reader.read(chunk)).slice(-KEPT_CHARACTERS);
    });
    return reader;
  });
  return () => {
    const rests = readers.map(({ rest }) => rest().slice(-KEPT_CHARACTERS));
    const lines = [tail, ...rests]
      .join('\n')
      .split(/\r?\n/)
      .filter(line => line.trim());
    const fits = lines.length <= TOLD_LINES && lines.join('\n').length <= TOLD_CHARACTERS;
    // The places that an error has passed would push out what it is: the first one is enough.
    const told = fits ? lines : lines.filter((line, at) => !(isPlace(line) && isPlace(lines[at - 1] ?? '')));
    return told.slice(-TOLD_LINES).join('\n').slice(-TOLD_CHARACTERS);
  };
}

const isPlace = (line: string): boolean => /^\s+at /.test(line);
