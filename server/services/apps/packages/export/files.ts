import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { SKILLS_DIR } from '../../../../config.ts';
import type { ArchiveMember } from '../../../../shared/archives/index.ts';
import {
  envWithoutKeys,
  findTokens,
  isEnvFile,
  isKeyLike,
  isPasswordLike,
} from '../../../../shared/keys/index.ts';
import type { SecretFinding } from '../../../../shared/records/appPackages.ts';
import type { AppManifest } from '../../../../shared/records/apps.ts';
import { workspaceDir } from '../../../../storage/appWorkspace.ts';
import { slowDisk } from '../../disk/index.ts';
import { findSecrets, IN_DATA, IN_FILES, PRIVATE_KEY } from '../findSecrets.ts';
import { applyRewrites, type Rewrite } from './rewrites.ts';

export interface SizedMember extends ArchiveMember {
  bytes: number;
}

/** Where the page and the programs of an app lie among its files. */
export function ownFolders({ app, ui, runtime }: AppManifest): Map<string, string> {
  const names = [
    ...(ui?.type === 'composed' ? ['ui'] : []),
    ...(ui?.type === 'web' && ui.source === 'bundled' ? ['ui-vendor'] : []),
    ...(runtime ? ['runtime'] : []),
  ];
  return new Map(names.map(name => [name, join(workspaceDir(app.id), name)]));
}

export const skillFolders = (skills: { name: string }[]): Map<string, string> =>
  new Map(skills.map(({ name }) => [`skills/${name}`, join(SKILLS_DIR, name)]));

/** The files of folders, each below its name in the package. */
export async function membersOf(folders: Map<string, string>): Promise<SizedMember[]> {
  const members: SizedMember[] = [];
  for (const [name, source] of folders) {
    if (!existsSync(source)) continue;
    for (const { path, file, bytes } of await slowDisk.listMembers(source)) {
      const isBelow = path !== '' && path !== '/';
      members.push({ path: isBelow ? `${name}/${path}` : name + path, file, bytes });
    }
  }
  return members;
}

/** Skills keep their keys in such files, as programs do; a link may name one otherwise. */
export const isHidden = ({ path, file = '' }: ArchiveMember): boolean =>
  /(?:^|\/)\./.test(path) || basename(file).startsWith('.');

/** Larger ones are no texts that somebody has written. */
const MAX_TEXT_BYTES = 2 * 1024 ** 2;

const isText = ({ file, bytes }: SizedMember): boolean => file !== undefined && bytes <= MAX_TEXT_BYTES;

/** What firms give to every visitor of a website, and what a program works out. */
const NO_SECRET = /^(?:AIza|pk[_.-])|[($]/;

/** These also name their fields before what is none, such as the call of a function. */
const isProgram = ({ path }: SizedMember): boolean => /^(?:skills|runtime)\//.test(path);
const isData = ({ path }: SizedMember): boolean => /\.(?:json[5c]?|ya?ml)$/i.test(path);

/** What pages are made of is shown to everybody, and may be large. */
const isPageCode = ({ path }: SizedMember): boolean =>
  /^ui(?:-vendor)?\/.*\.(?:[cm]?js|css|html?|map|svg)$/i.test(path);

/** One after another, the files of a large app take most of their time to be opened. */
const AT_ONCE = 8;

/** The keys and passwords in files that may go along. As they are taken out of all files, plain words are none. */
export async function findInFiles(folders: Map<string, string>): Promise<SecretFinding[]> {
  const staysHere = (member: SizedMember) => member.path.startsWith('skills/') && isHidden(member);
  const members = (await membersOf(folders)).filter(
    member => isText(member) && !staysHere(member) && !isForeign(member) && !isPageCode(member),
  );
  const found: SecretFinding[] = [];
  for (let at = 0; at < members.length; at += AT_ONCE) {
    const some = members.slice(at, at + AT_ONCE);
    const texts = await Promise.all(some.map(({ file }) => readFile(file!, 'utf8')));
    found.push(...some.flatMap((member, index) => findInFile(member, texts[index]!)));
  }
  return found;
}

function findInFile(member: SizedMember, text: string): SecretFinding[] {
  if (text.includes('\0')) return [];
  const texts = [{ label: member.path, text }];
  const keys = findSecrets(texts, isProgram(member) ? IN_FILES : [PRIVATE_KEY]).filter(
    ({ kind, value }) => kind === PRIVATE_KEY[0] || (isKeyLike(value) && !NO_SECRET.test(value)),
  );
  const known = new Set(keys.map(({ value }) => value));
  const passwords = isData(member) ? findSecrets(texts, IN_DATA) : [];
  return [...keys, ...passwords.filter(({ value }) => isPasswordLike(value) && !known.has(value))];
}

/** The same files without the secrets that were taken out, and without tokens about which nobody has decided. */
export async function* withoutSecrets(
  members: SizedMember[],
  secrets: Rewrite[],
  isDecided: (value: string) => boolean,
): AsyncGenerator<ArchiveMember> {
  for (const member of members) {
    if (!isText(member) || (secrets.length === 0 && isForeign(member))) {
      yield member;
      continue;
    }
    const content = bytesOf(await readFile(member.file!));
    const tokens = isSettings(member) ? [] : tokensIn(member, content).filter(token => !isDecided(token));
    const hidden = [
      ...secrets.map(({ from, to }) => ({ from: bytesOf(Buffer.from(from)), to })),
      ...tokens.map(from => ({ from, to: '***' })),
    ];
    const rewritten = applyRewrites(isData(member) ? withQuotes(content, hidden) : content, hidden);
    const safe = isSettings(member) ? envWithoutKeys(rewritten, isDecided) : rewritten;
    yield safe === content ? member : { ...member, text: Buffer.from(safe, 'latin1') };
  }
}

/** A number or a word of YAML needs no quotes, but what takes its place would make the whole file unreadable. */
function withQuotes(content: string, secrets: Rewrite[]): string {
  return secrets.reduce((text, { from }) => {
    if (!text.includes(from)) return text;
    const value = new RegExp(`(?<=${BARE})${RegExp.escape(from)}(?=[\\s,}\\]]|$)`, 'gm');
    return text.replace(value, () => `"${from}"`);
  }, content);
}

/** Behind the name of a field; a text may hold something like it. */
const BARE = String.raw`(?:(?<!\\)"|^[\s-]*[\w.-]+)\s*:[^\S\r\n]*`;

/** As a text with a character for each byte: whatever the file is written in, what isn't taken out stays as it was. */
const bytesOf = (content: Buffer): string => content.toString('latin1');

/** Programs find their settings there, and keys among them. */
const isSettings = (member: SizedMember): boolean => isEnvFile(member.path) && !isForeign(member);

/** What others have written holds no tokens but examples. */
const isForeign = ({ path }: SizedMember): boolean => path.includes('/node_modules/');

const tokensIn = (member: SizedMember, content: string): string[] =>
  isForeign(member) || content.includes('\0') ? [] : findTokens(content).map(({ value }) => value);

/**
 * What stands for the secrets that nothing in a package holds: neither the texts, from which they were taken out already,
 * nor the files. They were found in what stays here.
 */
export async function findUnused(
  secrets: Rewrite[],
  texts: string[],
  members: SizedMember[],
): Promise<string[]> {
  const isNamed = ({ to }: Rewrite) =>
    texts.some(text => text.includes(to) || text.includes(to.replace('{{', '{{input.')));
  let unused = secrets.filter(secret => !isNamed(secret));
  for (const member of members.filter(isText)) {
    if (unused.length === 0) break;
    const content = await readFile(member.file!);
    unused = unused.filter(({ from }) => !content.includes(from));
  }
  return unused.map(({ to }) => to);
}
