import { createHash, type Hash } from 'node:crypto';
import { lstatSync, readdirSync, readlinkSync, type Stats } from 'node:fs';
import { join } from 'node:path';
import { digestOf, statOf, unlessGone } from './fileFacts.ts';
import { listMembers } from './members.ts';

/**
 * Names what a package would carry: the texts, and the files of these folders with their rights, each folder below its
 * name. Of the files that haven't changed since the last time none is read.
 */
export function hashPackage(texts: string, folders: Map<string, string>): string {
  const hash = createHash('sha256').update(texts);
  for (const [name, folder] of folders) {
    if (!statOf(folder)) continue;
    for (const { path, file } of listMembers(folder)) {
      const stats = file && statOf(file);
      hash.update(`\n${name}/${path}\0${stats ? stats.mode : ''}\0`);
      if (stats) hash.update(unlessGone(() => digestOf(file, stats)) ?? '');
    }
  }
  return `sha256:${hash.digest('hex')}`;
}

/** What the app's programs write, pictures of its page, and what is only there while its files are replaced. */
const isPassing = (name: string): boolean => /^(runtime-data|browser-shots|\.runtime-.*)$/s.test(name);

/** Names all files of an app, with what it declares, as earlier versions did. */
export function hashWhole(declared: string, folder: string): string {
  const hash = createHash('sha256').update(declared);
  addFolder(folder, '', hash);
  return `sha256:${hash.digest('hex')}`;
}

/** Names the files in some folders of an app, without what its programs keep beside them. */
export function hashFolders(folder: string, names: string[]): string {
  const hash = createHash('sha256');
  for (const name of names) addFolder(join(folder, name), `${name}/`, hash);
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
