import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { t } from '../../../../i18n/index.ts';
import type { AppInput } from '../../../../shared/records/apps.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import type { ExportDecisions } from './decisions.ts';

/** A text of this computer, and what stands for it elsewhere. */
export interface Rewrite {
  from: string;
  to: string;
}

/** What becomes of the paths and secrets of an app. */
export interface Rewrites {
  paths: Rewrite[];
  secrets: Rewrite[];
  /** What the user of the app is asked for in their place. */
  inputs: AppInput[];
  /** What goes along, by its name in the package. */
  resources: Map<string, string>;
}

export function planRewrites(decisions: ExportDecisions, known: AppInput[]): Rewrites {
  const plan: Rewrites = { paths: [], secrets: [], inputs: [], resources: new Map() };
  const pack = (path: string) => {
    const file = existsSync(path) ? path : fromAddress(path);
    if (!existsSync(file)) {
      throw new Refusal(500, t('appPackage.pathMissing', { path }), {
        code: 'APP_PATH_MISSING',
        details: { path },
      });
    }
    const name = freeName(basename(file), plan.resources);
    plan.resources.set(name, file);
    plan.paths.push({ from: path, to: `./${name}` });
  };
  for (const { path, action, varName } of decisions.paths) {
    if (action === 'relative') pack(path);
    if (action !== 'variable' || !varName) continue;
    plan.paths.push({ from: path, to: `{{${varName}}}` });
    plan.inputs.push({ key: varName, label: varName, type: 'text', required: true, default: path });
  }
  for (const path of decisions.attachments) pack(path);

  let n = 0;
  // An app that came with such fields keeps them.
  const isTaken = () => known.some(({ key }) => key === `SECRET_${n}`);
  for (const { value, kind } of decisions.sensitive.filter(({ action }) => action === 'strip')) {
    if (plan.secrets.some(({ from }) => from === value)) continue;
    do n += 1;
    while (isTaken());
    const shownKind = kind === 'secret-field' ? t('appPackage.secretKind') : kind || 'Key';
    const label = t('appPackage.secretLabel', { n, kind: shownKind });
    plan.secrets.push({ from: value, to: `{{SECRET_${n}}}` });
    plan.inputs.push({ key: `SECRET_${n}`, label, type: 'text', required: true });
  }
  return plan;
}

/** The path that an address such as `file:///home/me/my%20list.csv` means. */
function fromAddress(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

/** What an app has of its own, in the folder into which all that came with it goes. */
export const OWN_NAMES = ['ui', 'ui-vendor', 'runtime', 'runtime-data', 'kv.json'];

function freeName(name: string, taken: Map<string, string>): string {
  let free = name;
  for (let n = 1; taken.has(free) || OWN_NAMES.includes(free); n += 1) free = `${n}_${name}`;
  return free;
}

/** The longest first: one path may be the beginning of another. */
export function applyRewrites(text: string, rewrites: Rewrite[]): string {
  const ordered = rewrites.toSorted((one, other) => other.from.length - one.from.length);
  return ordered.reduce((rest, { from, to }) => rest.replaceAll(from, () => to), text);
}

/** The same for every text in a record. */
export function rewriteRecord<Value>(value: Value, rewrites: Rewrite[]): Value {
  if (rewrites.length === 0) return value;
  const rewrite = (item: unknown): unknown => {
    if (typeof item === 'string') return applyRewrites(item, rewrites);
    if (Array.isArray(item)) return item.map(rewrite);
    if (typeof item !== 'object' || item === null) return item;
    return Object.fromEntries(Object.entries(item).map(([name, member]) => [name, rewrite(member)]));
  };
  return rewrite(value) as Value;
}
