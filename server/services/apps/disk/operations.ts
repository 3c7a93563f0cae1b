import { setLocale } from '../../../i18n/index.ts';
import type { AppRuntime, RuntimeAvailability } from '../../../shared/records/appRuntime.ts';
import type { Locale } from '../../../shared/records/config.ts';
import { type FileCheckOptions, validateFiles, validateRuntime } from '../declaration/index.ts';
import { reportTo } from '../faults.ts';
import { listAttempts, queryLogs } from '../logs/read.ts';
import { type ManifestOptions, validateManifest } from '../validator/index.ts';
import { hashFolders, hashPackage, hashWhole } from './content.ts';
import { copy, measure, planCopies } from './copies.ts';
import { lastChange, listMembers, sizeOf } from './members.ts';
import { revisionOf } from './revision.ts';
import { listVendorFiles, readSources } from './sources.ts';

/** What goes through the files of an app, of which there may be twenty thousand. */
export const diskOperations = {
  /** The texts of what it finds are in the given language. */
  validate(manifest: unknown, options: ManifestOptions, locale: Locale) {
    setLocale(locale);
    return validateManifest(manifest, options);
  },
  /** Whether the programs of an app can be started here: faults of the declaration, then those of the files. */
  checkPrograms(runtime: AppRuntime, folder: string, options: FileCheckOptions, locale: Locale) {
    setLocale(locale);
    const declared: string[] = [];
    const files: string[] = [];
    validateRuntime(runtime, reportTo(declared));
    if (declared.length > 0) return { declared, files, availability: {} as RuntimeAvailability };
    const check = { ...options, importMode: true };
    return { declared, files, ...validateFiles(runtime, folder, reportTo(files), check) };
  },
  hashPackage,
  hashWhole,
  hashFolders,
  queryLogs,
  listAttempts,
  measure,
  planCopies,
  copy,
  listMembers,
  lastChange,
  sizeOf,
  listVendorFiles,
  readSources,
  /** With the revision of the whole, so that both fit together whatever happens meanwhile. */
  readAuthored(stored: object, folder: string) {
    const sources = readSources(folder);
    return { sources, revision: revisionOf({ ...stored, ...sources }) };
  },
  /** The revision alone: the sources may weigh megabytes. */
  revise: (stored: object, folder: string) => revisionOf({ ...stored, ...readSources(folder) }),
};

export type DiskOperations = typeof diskOperations;
