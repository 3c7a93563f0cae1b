/*
 * Brings files into the workspace of a published app and answers what was imported, along with the
 * findings of the validation. It all runs in the app's line, so no other change made through
 * `changeApp` overlaps it. The files are installed first and checked where they then lie; `keep`
 * follows only once the checks have passed, and `close` runs either way.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { updated } from '../../../events/apps.ts';
import { currentLocale } from '../../../i18n/index.ts';
import { runTransaction } from '../../../models/db.ts';
import { workspaceDir } from '../../../storage/appWorkspace.ts';
import { disk } from '../disk/index.ts';
import { startChange } from '../files/change.ts';
import { checkSize, type ImportedFiles, type ImportOptions, importPaths } from '../files/import.ts';
import { programsChanged } from '../programs/index.ts';
import type { ManifestFindings } from '../validator/index.ts';
import { invalidate, manifestOf } from '../verification/index.ts';
import { refuseFaults } from './draft.ts';
import { changeApp, publishedApp } from './line.ts';

export interface ImportAnswer extends ImportedFiles {
  validation: Omit<ManifestFindings, 'errors'>;
}

/** Brings what an agent has built into its app: programs with all that they need, or the files of a page. */
export const importRuntimeFiles = (
  appId: string,
  mappings: unknown,
  options: ImportOptions,
): Promise<ImportAnswer> =>
  changeApp(appId, async () => {
    const job = publishedApp(appId);
    const { appMeta } = job;
    const manifest = manifestOf(job);
    const folder = workspaceDir(appId);
    const change = await startChange(folder);
    // The page may be what comes next.
    const allowMissingPage = !existsSync(join(folder, manifest.ui?.entry ?? ''));
    try {
      const imported = await importPaths(change, folder, mappings, options);
      await change.install();
      // Size and manifest are checked on the installed files, so both have to come after
      // `install`; a throw here skips `keep`.
      await checkSize(folder, imported.destinations);
      const place = { pkgDir: folder, skipWorkflowFiles: true, allowMissingPage };
      const check = { ...place, importMode: true, job: { appMeta } };
      const { errors, ...validation } = await disk.validate(manifest, check, currentLocale());
      refuseFaults(errors);
      runTransaction(() => change.keep());
      // Reached only after `keep`: an import that fails earlier invalidates nothing and announces
      // no change.
      invalidate(appId, 'runtime_files_imported');
      programsChanged(appId);
      updated(appId);
      return { ...imported, validation };
    } finally {
      await change.close();
    }
  });
