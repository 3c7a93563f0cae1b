import { t } from '../../../i18n/index.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { AppRuntime, RuntimeAvailability } from '../../../shared/records/appRuntime.ts';
import { validatePermissions } from '../../../shared/validatePermissions.ts';
import { type FileCheckOptions, validateFiles, validateRuntime } from '../declaration/index.ts';
import { reportTo } from '../faults.ts';
import { checkApp } from './app.ts';
import { checkFormat } from './format.ts';
import { checkOlderFiles, checkOlderRuntime } from './olderRuntime.ts';
import { checkDocuments, checkNetwork, checkPermissionUse } from './permissionUse.ts';
import { checkUi } from './ui.ts';
import { validateVerification } from './verification.ts';
import { checkWorkflows } from './workflows.ts';

export { FORMAT, SUPPORTED_FORMAT_VERSION } from './format.ts';
export { findDeadEvents, findUnknownWorkflows, validateUiSchema } from './pageDocument.ts';

export interface ManifestOptions extends FileCheckOptions {
  /** Holds the app's files; without it none is looked at. */
  pkgDir?: string;
  /** The workflows don't lie there as files. */
  skipWorkflowFiles?: boolean;
  /** The file of a bundled page may come later. */
  allowMissingPage?: boolean;
  /** The newest form of package that is understood. */
  supportedFormatVersion?: number;
  /** An app in the older form must have been built for this machine. */
  requireCurrentPlatform?: boolean;
}

/** What is wrong with an app, in words for its author, and where it can run. */
export interface ManifestFindings {
  errors: string[];
  /** What is only to be known. */
  warnings: string[];
  availability: RuntimeAvailability;
}

/** Checks all that an app declares, and its files when it is told where they are: call it then where nobody waits. */
export function validateManifest(manifest: unknown, options: ManifestOptions = {}): ManifestFindings {
  const errors: string[] = [];
  const warnings: string[] = [];
  const report = reportTo(errors);
  let availability: RuntimeAvailability = {};
  if (!isRecord(manifest)) {
    report('manifest', 'jsonObject');
    return { errors, warnings, availability };
  }
  const { pkgDir } = options;
  const runtime = manifest.runtime ?? null;
  const hasProcesses = isRecord(runtime) && Array.isArray(runtime.processes);
  const warn = (key: string, params?: Record<string, unknown>) =>
    warnings.push(t(`appFaults.${key}`, params));

  checkFormat(manifest, options.supportedFormatVersion, report, warn);
  if (hasProcesses) validateRuntime(runtime, report);
  else if (runtime !== null) checkOlderRuntime(runtime, options, report);
  validateVerification(manifest.verification, runtime, manifest.ui, report);
  checkApp(manifest.app, report);
  validatePermissions(manifest.permissions, errors);
  checkPermissionUse(manifest, report);
  checkDocuments(manifest, report);
  checkWorkflows(manifest, options.skipWorkflowFiles ? undefined : pkgDir, report);
  checkUi(manifest, options, errors, warn);
  checkNetwork(manifest, report);
  if (pkgDir && hasProcesses) {
    ({ availability } = validateFiles(runtime as unknown as AppRuntime, pkgDir, report, options));
  } else if (pkgDir && isRecord(runtime)) checkOlderFiles(runtime, pkgDir, options, report);
  return { errors, warnings, availability };
}
