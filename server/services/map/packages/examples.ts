/*
 * Turns a list of chosen files into checked descriptions for a package, and says where a business
 * keeps the files its own package brought. Entries are handled one at a time: each is looked up on
 * disk, measured and hashed before its key is settled, and the first that fails refuses the whole
 * list.
 */
import { rm, stat } from 'node:fs/promises';
import { basename, isAbsolute, join } from 'node:path';
import { DATA_DIR } from '../../../config.ts';
import { hashFile } from '../../../shared/hashFile.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { isSecret } from '../../../storage/places.ts';
import { LOGICAL_KEY, MAX_EXAMPLE_BYTES, MAX_EXAMPLES } from './limits.ts';

/** A file that shows what a business works with, as a package lists it. */
export interface MapExample {
  key: string;
  name: string;
  description: string | null;
  mimeType: string | null;
  /** Where it is in the package. */
  file: string;
  /** In hexadecimal digits. */
  sha256: string;
  size: number;
}

/** With the file on this computer, which no package names. */
export type LocalExample = MapExample & { sourcePath: string };

/** Where a business keeps what its package has brought. */
export const businessFolder = (businessId: string): string => join(DATA_DIR, 'map-data', businessId);
export const examplesFolder = (businessId: string): string => join(businessFolder(businessId), 'examples');

/** For a business that is deleted. */
export function removePackaged(businessId: string): void {
  // Not awaited, so the caller goes on at once. With force, a folder that doesn't exist is no
  // error; other failures are just logged.
  rm(businessFolder(businessId), { recursive: true, force: true }).catch(error =>
    console.warn(`[Map] ${businessId}:`, error.message),
  );
}

const refusal = (code: string, message: string) => new Refusal(400, message, { code });

/** Files that somebody has chosen to go along, described for the package. */
export async function describeExamples(given: unknown): Promise<LocalExample[]> {
  if (!Array.isArray(given)) return [];
  if (given.length > MAX_EXAMPLES) throw refusal('TOO_MANY_EXAMPLES', '示例资源最多 50 项');
  const examples: LocalExample[] = [];
  for (const item of given) {
    // An entry that isn't a record becomes an empty one, which is then refused for having no path.
    const example = await describeExample(isRecord(item) ? item : {});
    // The key names the file inside the package, so two entries can't share one. The same content
    // chosen twice without keys is refused here too, as both get the same key from their hash.
    const isTaken = examples.some(({ key }) => key === example.key);
    if (isTaken || !LOGICAL_KEY.test(example.key)) {
      throw refusal('INVALID_EXAMPLE_KEY', '示例资源逻辑键无效或重复');
    }
    examples.push(example);
  }
  return examples;
}

async function describeExample(given: Record<string, unknown>): Promise<LocalExample> {
  const sourcePath = given.sourcePath || given.path;
  const isChosen = typeof sourcePath === 'string' && isAbsolute(sourcePath) && !isSecret(sourcePath);
  const unreadable = (error: Error) => Promise.reject(refusal('INVALID_EXAMPLE_FILE', error.message));
  // A relative or secret path is refused without being looked up, and a failed lookup becomes a
  // refusal as well.
  const stats = isChosen ? await stat(sourcePath).catch(unreadable) : null;
  if (!isChosen || !stats?.isFile()) {
    throw refusal('INVALID_EXAMPLE_FILE', '示例资源必须是明确选择的本机文件');
  }
  const { size } = stats;
  if (size === 0 || size > MAX_EXAMPLE_BYTES) {
    throw refusal('INVALID_EXAMPLE_SIZE', '单个示例资源必须非空且不超过 25 MiB');
  }
  const sha256 = await hashFile(sourcePath);
  // Without a usable key, the first 16 hexadecimal digits of the hash make one, so the same
  // content gets the same key each time.
  const key = textOf(given.key, 512) ?? `example-${sha256.slice(0, 16)}`;
  return {
    key,
    name: textOf(given.name, 512) ?? basename(sourcePath),
    description: textOf(given.description, 2000),
    mimeType: textOf(given.mimeType, 512),
    file: `examples/${key}`,
    sha256,
    size,
    sourcePath,
  };
}

/**
 * Longer text is cut, not refused: a name of 600 characters keeps its first 512. Empty text counts
 * as absent, so the fallbacks apply.
 */
const textOf = (value: unknown, longest: number): string | null =>
  typeof value === 'string' && value ? value.slice(0, longest) : null;
