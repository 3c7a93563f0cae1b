import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { extname, join } from 'node:path';

/** In bytes: file systems take 255, and a Chinese character has three. */
const LONGEST_NAME = 240;

/** Moves a file into a folder, which it makes if need be; answers the name that it got there. */
export function placeFile(file: string, folder: string, name: string): string {
  mkdirSync(folder, { recursive: true });
  const free = freeName(folder, name);
  renameSync(file, join(folder, free));
  return free;
}

/** The name, or the next one with a number that nothing in the folder has: `image.png`, `image-2.png`. */
export function freeName(folder: string, name: string): string {
  const extension = extname(name);
  const stem = shorten(
    name.slice(0, name.length - extension.length),
    LONGEST_NAME - Buffer.byteLength(extension),
  );
  let free = stem + extension;
  for (let number = 2; existsSync(join(folder, free)); number++) free = `${stem}-${number}${extension}`;
  return free;
}

function shorten(text: string, bytes: number): string {
  let short = text;
  while (Buffer.byteLength(short) > bytes) short = short.slice(0, -1);
  return short;
}
