/*
 * Holds the permissions, outside resources and bundled documents of a manifest against each other
 * and reports what doesn't fit. The checks are independent and read through `membersOf` and
 * `recordsOf`, so absent or malformed parts count as empty instead of throwing.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import { isText } from '../../../shared/isText.ts';
import type { Report } from '../faults.ts';
import { isPackageId, isWebview, membersOf, recordsOf } from './values.ts';

type Manifest = Record<string, unknown>;

/** Checks that what the app asks for has something to act on. */
export function checkPermissionUse({ permissions, ui, runtime }: Manifest, report: Report): void {
  const { browser, runtimeExternal } = membersOf(permissions);
  if (browser === true && !isWebview(ui)) report('manifest.permissions.browser', 'browserNeedsWebview');
  const declared = recordsOf(membersOf(runtime).external).map(({ id }) => id);
  // Entries that aren't text are dropped without a message; the others must match the id of a
  // declared external resource.
  for (const id of Array.isArray(runtimeExternal) ? runtimeExternal.filter(isText) : []) {
    if (!declared.includes(id)) report('manifest.permissions.runtimeExternal', 'unknownExternal', { id });
  }
}

/** An outside API can't be reached without the network. */
export function checkNetwork({ permissions, runtime }: Manifest, report: Report): void {
  // One external resource of kind `api` is enough to require `network: true`; other kinds don't.
  const usesApi = recordsOf(membersOf(runtime).external).some(({ kind }) => kind === 'api');
  if (usesApi && membersOf(permissions).network !== true)
    report('manifest.permissions.network', 'apiNeedsNetwork');
}

/** The documents that the package carries. */
export function checkDocuments({ dependencies }: Manifest, report: Report): void {
  const { docs } = membersOf(membersOf(dependencies).bundled);
  const at = 'manifest.dependencies.bundled.docs';
  if (docs !== undefined && !Array.isArray(docs)) report(at, 'list');
  // When `docs` is no list, the report above is the only one, since an empty list is walked
  // instead.
  for (const [index, document] of (Array.isArray(docs) ? docs : []).entries()) {
    if (!isRecord(document) || !isPackageId(document.id)) report(`${at}[${index}].id`, 'documentId');
  }
}
