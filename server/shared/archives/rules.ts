import { isAbsolute, relative, resolve, sep } from 'node:path';
import { Refusal } from '../refusal.ts';

const LONGEST_PATH = 1000;
const FILE_TYPE = 0o170000;
const LINK = 0o120000;
const PLAIN_TYPES = [0, 0o100000, 0o040000];
const IGNORES_CASE = ['win32', 'darwin'].includes(process.platform);

const refusal = (code: string, message: string, path?: string) =>
  new Refusal(400, message, { code, ...(path !== undefined && { details: { path } }) });

/** The path of an entry without the slash at a folder's end; refuses what could lead out of the target folder. */
export function cleanPath(name: string): string {
  const path = name.replace(/(?<!\/)\/+$/, '');
  const isSafe =
    path.length <= LONGEST_PATH &&
    !/[\\\0]|^[a-z]:/i.test(path) &&
    path.split('/').every(segment => !['', '.', '..'].includes(segment));
  if (!isSafe) throw refusal('ARCHIVE_UNSAFE_PATH', `非法包路径: ${name || '(empty)'}`, name);
  return path;
}

/** Paths with one key would be one file here. */
export const keyOf = (path: string): string => (IGNORES_CASE ? path.toLowerCase() : path);

/** What an application did on one computer stays there. */
export function refuseRuntimeData(path: string): void {
  if (`/${path}/`.includes('/runtime-data/')) {
    throw refusal('ARCHIVE_RUNTIME_DATA', '安装包不得携带 runtime-data、日志或本机授权状态');
  }
}

/** Refuses links, devices and the like. */
export function refuseSpecialFile(path: string, mode: number): void {
  const type = mode & FILE_TYPE;
  if (type === LINK) throw refusal('ARCHIVE_LINK', `安装包不得包含符号链接: ${path}`, path);
  if (!PLAIN_TYPES.includes(type)) throw specialFile(path);
}

export const specialFile = (path: string) =>
  refusal('ARCHIVE_SPECIAL_FILE', `安装包包含不支持的特殊文件: ${path}`, path);
export const duplicate = (path: string) => refusal('ARCHIVE_DUPLICATE', `包内路径重复: ${path}`, path);
export const tooLarge = () => refusal('ARCHIVE_TOO_LARGE', '安装包展开后的文件数或大小超过限制');
export const damaged = (path: string, message: string) =>
  refusal('ARCHIVE_DAMAGED', `${message}: ${path}`, path);

/** The place of a path of a package below a folder, which it can't leave. */
export function safePackagePath(root: string, ...segments: string[]): string {
  const path = resolve(root, ...segments);
  const way = relative(root, path);
  if (way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way)) throw new Error('Invalid package path');
  return path;
}
