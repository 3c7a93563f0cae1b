import { copyFileSync, existsSync, mkdirSync, rmSync } from 'node:fs';
import { extname, join } from 'node:path';
import { renameSync } from '../shared/rename.ts';

/** In bytes: file systems take 255, and a Chinese character has three. */
const LONGEST_NAME = 240;
/** What is longer tells nothing of the kind of a file. */
const LONGEST_EXTENSION = 20;

/** Moves a file into a folder, which it makes if need be; answers the name that it got there. */
export function placeFile(file: string, folder: string, name: string): string {
  mkdirSync(folder, { recursive: true });
  const free = freeName(folder, name);
  moveFile(file, join(folder, free));
  return free;
}

/** A folder of the data directory may lead to another drive. */
export function moveFile(file: string, target: string): void {
  try {
    renameSync(file, target);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    const copy = `${target}.tmp`;
    copyFileSync(file, copy);
    renameSync(copy, target);
    rmSync(file);
  }
}

/** The name, or the next one with a number that nothing in the folder has: `image.png`, `image-2.png`. */
export function freeName(folder: string, name: string): string {
  const { stem, extension } = split(name);
  let free = stem + extension;
  for (let number = 2; existsSync(join(folder, free)); number++) free = `${stem}-${number}${extension}`;
  return free;
}

/** The name as far as file systems take it, with its extension. */
export function shortName(name: string): string {
  const { stem, extension } = split(name);
  return stem + extension;
}

function split(name: string): { stem: string; extension: string } {
  const ending = extname(name);
  const extension = Buffer.byteLength(ending) <= LONGEST_EXTENSION ? ending : '';
  let stem = name.slice(0, name.length - extension.length);
  while (Buffer.byteLength(stem + extension) > LONGEST_NAME) stem = stem.slice(0, -1);
  return { stem, extension };
}
