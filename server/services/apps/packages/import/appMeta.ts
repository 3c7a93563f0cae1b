import { isAbsolute } from 'node:path';
import { t } from '../../../../i18n/index.ts';
import { appTitle, getAllJobs, getVisibleJobs } from '../../../../models/job.ts';
import { isRecord } from '../../../../shared/isRecord.ts';
import type { AppGrants } from '../../../../shared/records/appPermissions.ts';
import type { AppInput, AppManifest, AppMeta } from '../../../../shared/records/apps.ts';
import { isPublished } from '../../authoring/line.ts';
import { mergeGrants } from '../../permissions/index.ts';
import type { InstalledIds } from './definitions.ts';

interface Settings {
  inputDefaults?: unknown;
  runtimeBindings?: unknown;
  grantedPermissions?: unknown;
  verify?: unknown;
}

/** What is stored of an app that has just come, with what its user has chosen for it. */
export function metaOfPackage(
  { app, ui, runtime, verification, permissions, workflows }: AppManifest,
  settings: Settings,
  knowledge: Pick<AppMeta, 'containerLibraries' | 'containerKbDocs'>,
  isRecurring: boolean,
): AppMeta {
  const text = (name: string) => String(app[name] ?? '');
  const bindings = readBindings(runtime, settings.runtimeBindings);
  return {
    published: true,
    icon: '',
    title: text('title'),
    tagline: text('tagline'),
    themeColor: text('themeColor'),
    buttonText: text('buttonText'),
    inputs: withDefaults(app.inputs, settings.inputDefaults),
    ...(ui && { ui }),
    ...(runtime && { runtime }),
    ...(verification && { verification }),
    ...(runtime && settings.verify === false && { awaitsStart: true }),
    ...(Object.keys(bindings).length > 0 && { runtimeBindings: bindings }),
    ...(permissions && { permissions }),
    granted: readGrants(runtime, settings.grantedPermissions),
    ...knowledge,
    ...(Array.isArray(workflows) && { container: true }),
    ...(isRecurring && { paused: true }),
  };
}

/** A copy stands beside the app that is here: of two with one name, nobody could tell which is which. */
export const titleOfCopy = (title: string): string =>
  apartFrom(getAllJobs().filter(isPublished).map(appTitle), title);

/** The same for its workflow, where that stands among the others. */
export const workflowTitleOfCopy = (title: string): string =>
  apartFrom(
    getVisibleJobs().map(job => job.title),
    title,
  );

function apartFrom(titles: string[], title: string): string {
  const taken = new Set(titles);
  const copy = `${title}${t('appPackage.copySuffix')}`;
  let free = taken.has(title) ? copy : title;
  for (let n = 2; taken.has(free); n += 1) free = `${copy} ${n}`;
  return free;
}

/** With whom the app speaks, as they are called here. */
export function withAgents(meta: AppMeta, ids: InstalledIds): AppMeta {
  const named = <Asked extends { agents?: unknown } | null | undefined>(asked: Asked): Asked =>
    Array.isArray(asked?.agents) ? { ...asked, agents: asked.agents.map(ids.agent) } : asked;
  const { permissions, granted } = meta;
  return {
    ...meta,
    ...(permissions && { permissions: named(permissions) }),
    granted: named(granted),
    ...(Object.keys(ids.replaced).length > 0 && { agentsInstead: ids.replaced }),
  };
}

function withDefaults(inputs: AppInput[] | undefined, given: unknown): AppInput[] {
  const defaults = isRecord(given) ? given : {};
  return (Array.isArray(inputs) ? inputs : []).map(input => {
    const value = Object.hasOwn(defaults, input.key) ? defaults[input.key] : undefined;
    return value === undefined || value === null ? input : { ...input, default: value };
  });
}

const externalOf = (runtime: AppManifest['runtime']) => (runtime?.external ?? []).filter(isRecord);

/** Where the outside resources are here; what can't be such a place is left out. */
function readBindings(runtime: AppManifest['runtime'], given: unknown): Record<string, string> {
  const chosen = isRecord(given) ? given : {};
  const entries = externalOf(runtime).map(({ id, kind }) => {
    const value = Object.hasOwn(chosen, id) ? chosen[id] : undefined;
    const place = typeof value === 'string' ? value.trim() : '';
    const isPlace = kind === 'project' ? isAbsolute(place) : /^https?:\/\//.test(place);
    return [id, isPlace ? place : ''] as const;
  });
  return Object.fromEntries(entries.filter(([, place]) => place));
}

function readGrants(runtime: AppManifest['runtime'], given: unknown): AppGrants | null {
  if (!isRecord(given)) return null;
  const grants = mergeGrants({}, given);
  if (!grants.runtimeExternal) return grants;
  const declared = externalOf(runtime).map(({ id }) => id);
  return { ...grants, runtimeExternal: grants.runtimeExternal.filter(id => declared.includes(id)) };
}
