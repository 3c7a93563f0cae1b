import type { AppScan } from '../../../server/shared/records/appPackages.ts';

export type PathAction = 'variable' | 'relative' | 'ignore';

/** What the author of an app decides about all that it relies on. */
export interface ExportForm {
  paths: (AppScan['paths'][number] & { action: PathAction; varName: string })[];
  mcpServers: (AppScan['mcpServers'][number] & { bundle: boolean; keepEnv: string })[];
  skills: (AppScan['skills'][number] & { bundle: boolean })[];
  libraries: (AppScan['libraries'][number] & { bundle: boolean })[];
  docs: (AppScan['docs'][number] & { bundle: boolean })[];
  sensitive: (AppScan['sensitive'][number] & { keep: boolean })[];
  /** Paths of this computer, one a line. */
  attachments: string;
}

const suggested = <Item extends { suggested: boolean }>(item: Item) => ({ ...item, bundle: item.suggested });

export function exportForm(scan: AppScan, inputs: string[]): ExportForm {
  const taken = new Set(inputs);
  return {
    paths: scan.paths.map(each => ({
      ...each,
      action: each.isOwn ? 'relative' : 'variable',
      varName: each.isOwn ? '' : freeName(each.path, taken),
    })),
    mcpServers: scan.mcpServers.map(server => ({ ...suggested(server), keepEnv: '' })),
    skills: scan.skills.map(suggested),
    libraries: scan.libraries.map(suggested),
    docs: scan.docs.map(doc => ({ ...doc, bundle: false })),
    sensitive: scan.sensitive.map(each => ({ ...each, keep: false })),
    attachments: '',
  };
}

/** Each variable becomes an input, and two of one name would be one. */
function freeName(path: string, taken: Set<string>): string {
  const own = nameOf(path);
  let name = own;
  for (let n = 2; taken.has(name); n++) name = `${own}_${n}`;
  taken.add(name);
  return name;
}

function nameOf(path: string): string {
  const name = path
    .split(/[\\/]/)
    .at(-1)!
    .replace(/\.[^.]+$/, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/^_+|_+$/g, '');
  return /^\d/.test(name) ? `p_${name}` : name || 'path';
}

/** What keeps an app from being exported, where its form says so itself. */
export const NAME_TAKEN = 'nameTaken';

/** The names of variables that stand for one path alone, and for no input of the app. */
export function freeNames(paths: ExportForm['paths'], inputs: string[]): Set<string> {
  const names = paths.filter(({ action }) => action === 'variable').map(({ varName }) => varName.trim());
  return new Set(
    names.filter(name => !inputs.includes(name) && names.indexOf(name) === names.lastIndexOf(name)),
  );
}

const linesOf = (text: string): string[] =>
  text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean);

/** How many things go along. */
export const countBundled = ({
  paths,
  attachments,
  mcpServers,
  skills,
  libraries,
  docs,
}: ExportForm): number =>
  paths.filter(({ action }) => action === 'relative').length +
  linesOf(attachments).length +
  [mcpServers, skills, libraries, docs].flat().filter(({ bundle }) => bundle).length;

/** The form as the backend wants it. */
export const decisionsOf = (form: ExportForm) => ({
  paths: form.paths.map(({ path, action, varName }) => ({ path, action, varName: varName.trim() })),
  mcp: form.mcpServers.map(({ id, bundle, keepEnv }) => ({
    id,
    bundle,
    keepEnv: keepEnv.split(/[,，\s]+/).filter(Boolean),
  })),
  skills: form.skills.map(({ name, bundle }) => ({ name, bundle })),
  libraries: form.libraries.map(({ id, bundle }) => ({ id, bundle })),
  docs: form.docs.filter(({ bundle }) => bundle).map(({ id }) => ({ id })),
  sensitive: form.sensitive.map(({ id, keep, value, kind }) => ({
    id,
    action: keep ? 'keep' : 'strip',
    value,
    kind,
  })),
  attachments: linesOf(form.attachments),
});
