import { type Dirent, lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PageDocument } from '../../../shared/records/apps.ts';
import { isPackages, isPythonLibrary } from '../declaration/files/foreign.ts';
import { MAX_FILE_BYTES, MAX_FILES, MAX_TOTAL_BYTES } from '../files/limits.ts';
import { unlessGone } from './fileFacts.ts';

/** What people write of an app, as they edit it. */
export interface AppSources {
  /** The document of the composed page; null when there is none that can be read. */
  uiSchema: PageDocument | null;
  /** The sources of its own blocks, by their paths below `ui/`. */
  components: Record<string, string>;
  /** The programs, by their paths. */
  runtimeFiles: Record<string, string>;
}

export const readSources = (folder: string): AppSources => ({
  uiSchema: readPage(folder),
  components: readComponents(folder),
  runtimeFiles: readTexts(folder),
});

/** Keeps a mark at the start of a file, and refuses what isn't UTF-8. */
const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/**
 * Neither what was installed nor what isn't text, and no more than can be sent back: what is left out stays as it is when
 * the others are saved.
 */
function readTexts(folder: string): Record<string, string> {
  const texts: Record<string, string> = {};
  const left = { files: MAX_FILES, bytes: MAX_TOTAL_BYTES };
  const walk = (path: string) => {
    const entries = unlessGone(() => readdirSync(join(folder, path), { withFileTypes: true })) ?? [];
    if (isPythonLibrary(entries)) return;
    for (const entry of entries.sort((one, other) => (one.name < other.name ? -1 : 1))) {
      const own = `${path}/${entry.name}`;
      if (entry.isDirectory() && !isPackages(entry.name)) walk(own);
      if (!entry.isFile() || left.files === 0) continue;
      const text = unlessGone(() => readText(join(folder, own))) ?? null;
      const size = Buffer.byteLength(text ?? '');
      if (text === null || size > left.bytes) continue;
      texts[own] = text;
      left.files -= 1;
      left.bytes -= size;
    }
  };
  walk('runtime');
  return texts;
}

function readText(file: string): string | null {
  if (lstatSync(file).size > MAX_FILE_BYTES) return null;
  const bytes = readFileSync(file);
  if (bytes.includes(0)) return null;
  try {
    return utf8.decode(bytes);
  } catch {
    return null;
  }
}

function readComponents(folder: string): Record<string, string> {
  const components = join(folder, 'ui', 'components');
  const entries: Dirent[] = unlessGone(() => readdirSync(components, { withFileTypes: true })) ?? [];
  return Object.fromEntries(
    entries
      .filter(entry => entry.isFile() && entry.name.endsWith('.js'))
      .flatMap(({ name }) => {
        const text = unlessGone(() => readFileSync(join(components, name), 'utf8'));
        return text === undefined ? [] : [[`components/${name}`, text]];
      }),
  );
}

function readPage(folder: string): PageDocument | null {
  try {
    return JSON.parse(readFileSync(join(folder, 'ui', 'app.json'), 'utf8'));
  } catch {
    return null;
  }
}

/** What was built elsewhere and put there for a bundled page, by the paths below `ui-vendor/`. */
export function listVendorFiles(folder: string): string[] {
  const files: string[] = [];
  const walk = (path: string) => {
    const entries = unlessGone(() => readdirSync(join(folder, 'ui-vendor', path), { withFileTypes: true }));
    for (const entry of entries ?? []) {
      if (entry.isDirectory()) walk(`${path}${entry.name}/`);
      else files.push(path + entry.name);
    }
  };
  walk('');
  return files;
}
