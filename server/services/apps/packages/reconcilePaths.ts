import { existsSync } from 'node:fs';
import { refuseTooLarge } from '../../../shared/archives/index.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import { findPaths } from './findPaths.ts';

/** Folders of everybody: by them nothing is recognised. */
const COMMON =
  'src dist app data home user users file files temp tmp var opt etc mnt project projects workspace node_modules resources'.split(
    ' ',
  );
const SHORTEST = 3;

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
  const names = resourceNames.filter(name => name.length >= SHORTEST && !COMMON.includes(name.toLowerCase()));
  if (names.length === 0) return reconciled;
  for (const path of findPaths(reconciled)) {
    if (existsSync(path)) continue;
    const segments = path.split(/[\\/]/).filter(Boolean);
    const start = segments.findIndex((segment, index) => {
      const isDrive = index === 0 && /^[A-Za-z]:$/.test(segment);
      return !isDrive && names.includes(segment);
    });
    if (start < 0) continue;
    const own = `./${segments.slice(start).join('/')}`;
    reconciled = reconciled.replaceAll(path, () => own);
    console.log(`[AppPackage] 导入对账改写: ${path} -> ${own}`);
  }
  return reconciled;
}
