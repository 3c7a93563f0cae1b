import { createHash, type Hash } from 'node:crypto';
import { lstatSync, readdirSync, readlinkSync, type Stats } from 'node:fs';
import { join } from 'node:path';
import { digestOf, unlessGone } from './fileFacts.ts';

/** What the app's programs write, pictures of its page, and what is only there while its files are replaced. */
const isPassing = (name: string): boolean => /^(runtime-data|browser-shots|\.runtime-.*)$/s.test(name);

/**
 * Names the content of an app: what it declares, as JSON, and its files with their rights. Of those that haven't changed
 * since the last time none is read.
 */
export function hashContent(declared: string, folder: string): string {
  const hash = createHash('sha256').update(declared);
  addFolder(folder, '', hash);
  return `sha256:${hash.digest('hex')}`;
}

/** Names the files that its page is loaded from, without what the page itself keeps beside them. */
export function hashPage(folder: string): string {
  const hash = createHash('sha256');
  for (const name of ['ui', 'ui-vendor']) addFolder(join(folder, name), `${name}/`, hash);
  return hash.digest('hex');
}

/** The app's programs and pages may remove files at any time. */
function addFolder(folder: string, path: string, hash: Hash): void {
  const names = unlessGone(() => readdirSync(folder)) ?? [];
  for (const name of names.filter(name => !isPassing(name)).sort()) {
    const [file, own] = [join(folder, name), path + name];
    const stats = unlessGone(() => lstatSync(file));
    if (!stats) continue;
    hash.update(`\n${own}\0${stats.mode}\0`);
    if (stats.isDirectory()) addFolder(file, `${own}/`, hash);
    else hash.update(unlessGone(() => contentOf(file, stats)) ?? '');
  }
}

function contentOf(file: string, stats: Stats): string {
  if (stats.isSymbolicLink()) return `symlink:${readlinkSync(file)}`;
  return stats.isFile() ? digestOf(file, stats) : '';
}
