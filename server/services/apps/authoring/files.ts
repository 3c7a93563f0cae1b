import { t } from '../../../i18n/index.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { canNameFile } from '../../../shared/rules/files/fileName.ts';
import { disk } from '../disk/index.ts';
import type { FileChange } from '../files/change.ts';
import { normalizeFiles, replaceTexts } from '../files/texts.ts';
import type { AuthoringPayload, Draft } from './draft.ts';

/**
 * Prepares the page and the programs that came with a save, as far as they differ from what is there. Answers whether that
 * changes the programs.
 */
export async function prepareFiles(
  change: FileChange,
  folder: string,
  draft: Draft,
  { runtimeFiles }: AuthoringPayload,
): Promise<boolean> {
  const programs = runtimeFiles === undefined ? null : normalizeFiles(runtimeFiles);
  if (programs && !draft.runtime) {
    throw new Refusal(400, t('appAuthoring.filesWithoutRuntime'), { code: 'APP_RUNTIME_MISSING' });
  }
  if (!draft.page && !programs) return false;
  const now = await disk.readSources(folder);
  if (draft.page) {
    const [before, text] = [now.uiSchema, draft.page].map(page => JSON.stringify(page, null, 2));
    if (before !== text) await change.write('ui/app.json', text!);
    const sources = Object.entries(draft.components).filter(([path]) => isComponent(path));
    const next = sources.map(([path, source]): [string, string] => [inUi(path), String(source ?? '')]);
    const current = Object.entries(now.components).map(([path, source]) => [inUi(path), source]);
    await replaceTexts(change, Object.fromEntries(current), next);
  }
  if (!programs) return false;
  await replaceTexts(change, now.runtimeFiles, programs);
  const isSame = programs.every(([path, text]) => now.runtimeFiles[path] === text);
  return !isSame || programs.length !== Object.keys(now.runtimeFiles).length;
}

const inUi = (path: string): string => `ui/${path}`;

/** Whether a path names a file directly in the folder of the app's own blocks. */
function isComponent(path: string): boolean {
  const name = /^components\/(.+\.js)$/s.exec(path)?.[1];
  return name !== undefined && canNameFile(name);
}
