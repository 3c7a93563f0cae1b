import { createHash, timingSafeEqual } from 'node:crypto';
import { createReadStream, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { extractZip } from '../../../shared/archives/index.ts';
import type { Refusal } from '../../../shared/refusal.ts';
import { refusal } from '../refusals.ts';
import type { CliRelease } from './releases.ts';

/** How many folders a tool may lie below the one in which its archive was unpacked. */
const MAX_DEPTH = 3;

/** Fails unless the file is the one whose digest its maker has published. */
export async function verifyArchive(file: string, integrity: string): Promise<void> {
  const [algorithm = '', expected = ''] = integrity.split(/-(.*)/s);
  if (!['sha256', 'sha384', 'sha512'].includes(algorithm)) throw refusal('unknownDigest');
  const hash = createHash(algorithm);
  await pipeline(createReadStream(file), hash);
  const [actual, published] = [hash.digest(), Buffer.from(expected, 'base64')];
  if (actual.length !== published.length || !timingSafeEqual(actual, published)) throw refusal('wrongDigest');
}

/** Unpacks an archive into a folder that exists. Nothing in it may be a link, or lead out of the folder. */
export async function unpackArchive(
  file: string,
  folder: string,
  type: CliRelease['archiveType'],
): Promise<void> {
  if (type === 'zip') {
    await extractZip(file, folder);
    return;
  }
  const { list, extract } = await import('tar');
  const refusals: Refusal[] = [];
  await list({ file, strict: true, onReadEntry: entry => refusals.push(...faultsOf(entry)) });
  if (refusals[0]) throw refusals[0];
  await extract({ file, cwd: folder, strict: true, noMtime: true });
}

function faultsOf({ path, type }: { path: string; type: string }): Refusal[] {
  const parts = path.replaceAll('\\', '/').split('/');
  const leadsOut = parts[0] === '' || /^[a-z]:/i.test(path) || parts.includes('..');
  if (leadsOut) return [refusal('unsafePath', { path: path || '(empty)' })];
  return ['File', 'OldFile', 'Directory'].includes(type) ? [] : [refusal('specialFile')];
}

/** The tool in an unpacked release; null when it isn't there. */
export function findBinary(folder: string, name: string, depth = 0): string | null {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isSymbolicLink()) throw refusal('linkInTool');
    if (entry.isFile() && [name, `${name}.exe`].includes(entry.name.toLowerCase())) return path;
    const found = entry.isDirectory() && depth < MAX_DEPTH && findBinary(path, name, depth + 1);
    if (found) return found;
  }
  return null;
}
