/*
 * Checks the page that a manifest declares, by its type, and the files behind it when a folder is
 * given. `checkUi` bundles what the checks need into one `page` value and hands it to the check
 * for the type; composed pages get only their entry, the folder and the list of errors. Errors are
 * added to the caller's list, while plain http, and a missing page where that is allowed, only
 * bring a warning. For a composed page the document is found, parsed and validated first, then the
 * files of its components are looked up.
 */
import { readFileSync, realpathSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { isRecord } from '../../../shared/isRecord.ts';
import { isFilled, isText } from '../../../shared/isText.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { inside } from '../declaration/index.ts';
import { statOf } from '../disk/fileFacts.ts';
import { type Report, reportTo } from '../faults.ts';
import type { Warn } from './format.ts';
import { validateUiSchema } from './pageDocument.ts';
import { isPagePath, isUrl, membersOf } from './values.ts';

const TYPES = ['external', 'composed', 'browser', 'web'];
const SOURCES = ['remote', 'bundled', 'runtime'];
const RENDERERS = ['iframe', 'webview'];
const ENTRY = 'manifest.ui.entry';
const NETWORK = 'manifest.permissions.network';

interface Page {
  ui: Record<string, unknown>;
  runtime: unknown;
  hasNetwork: boolean;
  /** Holds the app's files. */
  folder: string | undefined;
  /** The file of a bundled page may come later. */
  allowMissingPage: boolean;
  report: Report;
  warn: Warn;
}

/** Checks the page of an app, and its files when there is a folder. */
export function checkUi(
  { ui, runtime, permissions }: Record<string, unknown>,
  { pkgDir: folder, allowMissingPage = false }: { pkgDir?: string; allowMissingPage?: boolean },
  errors: string[],
  warn: Warn,
): void {
  const report = reportTo(errors);
  // A manifest without a page is fine here; whether it then needs workflows is decided in
  // `checkWorkflows`.
  if (ui === undefined || ui === null) return;
  if (!isRecord(ui) || !TYPES.includes(ui.type as string)) {
    report('manifest.ui', 'uiType', { choices: TYPES.join(' | ') });
    return;
  }
  // Only a literal `true` counts, so the text `'true'` gives no network.
  const hasNetwork = membersOf(permissions).network === true;
  const page = { ui, runtime, hasNetwork, folder, allowMissingPage, report, warn };
  if (ui.type === 'web') checkWeb(page);
  else if (ui.type === 'external') checkExternal(page);
  else if (ui.type === 'browser') checkBrowser(page);
  else if (folder) checkComposed(ui.entry, folder, errors);
}

function checkWeb(page: Page): void {
  const { ui, runtime, hasNetwork, report } = page;
  const { source, renderer, entry } = ui;
  if (!SOURCES.includes(source as string))
    report('manifest.ui.source', 'oneOf', { choices: SOURCES.join(' | ') });
  if (!RENDERERS.includes(renderer as string)) {
    report('manifest.ui.renderer', 'oneOf', { choices: RENDERERS.join(' | ') });
  }
  if (source === 'remote') {
    // The missing permission is reported only for a usable address, so a wrong entry brings one
    // message, not two.
    if (!isUrl(entry)) report(ENTRY, 'remoteEntry');
    else if (!hasNetwork) report(NETWORK, 'remoteNeedsNetwork');
    warnOfPlainHttp(page);
  }
  if (source === 'bundled') checkBundled(page, 'bundledEntry');
  if (source === 'runtime') {
    if (!runtime) report('manifest.runtime', 'pageNeedsRuntime');
    if (!isPagePath(entry)) report(ENTRY, 'servedEntry');
  }
}

/** An older form: a page in a frame. */
function checkExternal(page: Page): void {
  const { ui, hasNetwork, report } = page;
  // Three cases: nothing filled in, a file of the package, or an address, which alone needs the
  // network.
  if (!isFilled(ui.entry)) report(ENTRY, 'externalEntry');
  else if (!isUrl(ui.entry)) checkBundled(page, 'externalFile');
  else if (!hasNetwork) report(NETWORK, 'externalNeedsNetwork');
  warnOfPlainHttp(page);
}

/** An older form: a page that agents can operate. */
function checkBrowser(page: Page): void {
  const { ui, runtime, report } = page;
  // With a runtime the entry is a path on the app's own server, such as `/home`; without one it
  // must be a full address.
  if (runtime) {
    if (!isPagePath(ui.entry)) report(ENTRY, 'browserServed');
  } else if (!isUrl(ui.entry)) report(ENTRY, 'browserEntry');
  else warnOfPlainHttp(page);
}

function checkBundled(
  { ui: { entry }, folder, allowMissingPage, report, warn }: Page,
  why: 'bundledEntry' | 'externalFile',
): void {
  // The pattern alone would let `ui-vendor/../a.html` through, and `join` below would then lead
  // out of `ui-vendor`; hence the separate test for `..`.
  const isPage = isText(entry) && /^ui-vendor\/.*\.html$/s.test(entry) && !entry.includes('..');
  // The form is judged first. Without a folder nothing can be said about the file, so a
  // well-formed entry passes.
  if (!isPage) report(ENTRY, why);
  else if (!folder || statOf(join(folder, entry))) return;
  else if (allowMissingPage) warn('pageMissing', { path: entry });
  else report(ENTRY, 'notInPackage', { path: entry });
}

function warnOfPlainHttp({ ui: { entry }, warn }: Page): void {
  if (isText(entry) && entry.startsWith('http://')) warn('plainHttp');
}

function checkComposed(declared: unknown, folder: string, errors: string[]): void {
  const report = reportTo(errors);
  // A missing or blank entry stands for the usual place.
  const entry = isFilled(declared) ? declared.trim() : 'ui/app.json';
  const file = findInside(entry, folder);
  if (!file) {
    report(ENTRY, 'noPageDocument', { path: entry });
    return;
  }
  let document: unknown;
  try {
    document = JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    report(entry, 'noJson', { reason: messageOf(error) });
    return;
  }
  errors.push(...validateUiSchema(document));
  for (const [name, path] of Object.entries(membersOf(membersOf(document).components))) {
    // Component paths are relative to `ui/`, so `components/clock.js` is looked for at
    // `ui/components/clock.js`. Paths that aren't text have been reported by `validateUiSchema`
    // already.
    if (isText(path) && !findInside(`ui/${path}`, folder)) {
      report(`components.${name}`, 'notInPackage', { path: `ui/${path}` });
    }
  }
}

/** Where a file of the app really is; null when there is none, or when it lies elsewhere. */
function findInside(path: string, folder: string): string | null {
  const file = resolve(folder, path);
  // Tests the place before touching the disk, so `../outside.json` is turned down even if it
  // exists. `realpathSync` throws for a missing file, so existence has to be settled here.
  if (!inside(file, folder) || !statOf(file)?.isFile()) return null;
  const place = realpathSync(file);
  // Tests again with links resolved, since a link in the folder may point out of it. The folder is
  // resolved too, or a folder reached through a link would seem not to hold its own files.
  return inside(place, realpathSync(folder)) ? place : null;
}
