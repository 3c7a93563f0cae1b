import { existsSync } from 'node:fs';
import { refuseTooLarge } from '../../../shared/archives/index.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { replacePaths } from './findPaths.ts';

/** Folders of everybody: by them nothing is recognised. */
const COMMON =
  'src dist app data home user users file files temp tmp var opt etc mnt project projects workspace node_modules resources'.split(
    ' ',
  );
const SHORTEST = 3;
/** Of each text: a hostile one names a hundred thousand. */
const MAX_LOGGED = 100;

/** In characters: other paths make a text a little longer, and a hostile package could double it with each of them. */
const longestFor = (text: string): number => 4 * text.length + 10_000;

/** Lets a text name the files that have come with it, which its author knew by the paths of another computer. */
export function _reconcilePaths<Value>(
  text: Value,
  pathMap: unknown,
  resourceNames: string[],
): Value | string {
  if (typeof text !== 'string' || !text) return text;
  let reconciled: string = text;
  for (const item of Array.isArray(pathMap) ? pathMap.filter(isRecord) : []) {
    const { from, to } = item;
    if (from && to) reconciled = reconciled.replaceAll(String(from), () => String(to));
    refuseTooLarge([{ bytes: reconciled.length }], longestFor(text));
  }
  const names = new Set(
    resourceNames.filter(name => name.length >= SHORTEST && !COMMON.includes(name.toLowerCase())),
  );
  if (names.size === 0) return reconciled;
  const own = new Map<string, string>();
  return replacePaths(reconciled, path => {
    const known = own.get(path);
    if (known !== undefined) return known;
    const place = placeInApp(path, names);
    if (place !== path && own.size < MAX_LOGGED)
      console.log(`[AppPackage] 导入对账改写: ${path} -> ${place}`);
    own.set(path, place);
    return place;
  });
}

/** Where the file is that has come along; the path itself when none has, or when there is such a file here. */
function placeInApp(path: string, names: Set<string>): string {
  const segments = path.split(/[\\/]/).filter(Boolean);
  const start = segments.findIndex((segment, index) => {
    const isDrive = index === 0 && /^[A-Za-z]:$/.test(segment);
    return !isDrive && names.has(segment);
  });
  return start < 0 || existsSync(path) ? path : `./${segments.slice(start).join('/')}`;
}
