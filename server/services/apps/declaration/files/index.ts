import { join } from 'node:path';
import { t } from '../../../../i18n/index.ts';
import { isRecord } from '../../../../shared/isRecord.ts';
import { findExecutable } from '../../../../shared/programs/findExecutable.ts';
import type {
  AppPackage,
  AppProcess,
  AppRuntime,
  RuntimeAvailability,
  RuntimeIssue,
} from '../../../../shared/records/appRuntime.ts';
import type { Report } from '../../faults.ts';
import { type AppSettings, externalProblem } from '../bindings.ts';
import { currentPlatform } from '../platform.ts';
import { checkOwnPackage, type PackagePlace } from './ownPackage.ts';
import { checkProjectPackage } from './projectPackage.ts';
import { checkRuntimeFolder } from './runtimeFolder.ts';

export interface FileCheckOptions {
  /** The app whose bindings, inputs and grants count. */
  job?: AppSettings;
  /** The machine to judge for, instead of this one. */
  platform?: string;
  arch?: string;
  /** What keeps the app from running here is only told, and is no fault of the app. */
  importMode?: boolean;
  /** Nor is it a fault that the user has not allowed an outside resource yet, */
  allowExternalGrantRequired?: boolean;
  /** or not said where it is. */
  allowExternalUnavailable?: boolean;
}

/**
 * Checks the programs of an app against what it declares, and tells where it can run. `folder` is what holds its
 * `runtime/`. It reads all of them: call it where nobody waits.
 */
export function validateFiles(
  runtime: AppRuntime,
  folder: string | undefined,
  report: Report,
  options: FileCheckOptions = {},
): { availability: RuntimeAvailability } {
  const availability: RuntimeAvailability = {};
  if (!folder || !Array.isArray(runtime.processes)) return { availability };
  checkRuntimeFolder(join(folder, 'runtime'), report);

  const processes = runtime.processes.filter(isRecord) as unknown as AppProcess[];
  const isOptional = ({ id, required }: AppProcess) => required === false && id !== runtime.primary;
  const resources = (Array.isArray(runtime.external) ? runtime.external : []).filter(isRecord);
  for (const process of processes) {
    for (const [platform, declared] of packagesOf(process)) {
      availability[platform] ??= { status: 'available', issues: [] };
      const { issues } = availability[platform];
      const { id, profile } = process;
      const at = `manifest.runtime.processes.${id}.packages.${platform}`;
      const add: PackagePlace['add'] = (code, message) => issues.push({ code, message });
      if (declared.system === true) {
        const { executable = '' } = declared;
        if (!findExecutable(executable)) {
          add('SYSTEM_COMMAND_MISSING', `${id}: ${t('appFaults.commandMissing', { path: executable })}`);
        }
      } else if (declared.external) {
        const project = resources.find(({ id, kind }) => id === declared.external && kind === 'project');
        checkProjectPackage(declared, {
          id,
          project,
          job: options.job,
          isOptional: isOptional(process),
          add,
        });
      } else {
        checkOwnPackage(declared, { folder, platform, profile, at, add, report });
      }
    }
  }

  const missing = resources.flatMap(resource =>
    resource.required === true ? (externalProblem(options.job, resource) ?? []) : [],
  );
  for (const { issues } of Object.values(availability)) issues.push(...missing);

  const here = currentPlatform(options.platform, options.arch);
  for (const process of processes) {
    if (isOptional(process) || packagesOf(process).some(([platform]) => platform === here)) continue;
    availability[here] ??= { status: 'unavailable', issues: [] };
    const message = `${process.id}: ${t('appFaults.platformMissing', { platform: here })}`;
    availability[here].issues.push({ code: 'PLATFORM_UNAVAILABLE', message });
  }
  for (const entry of Object.values(availability)) {
    if (entry.issues.length > 0 && entry.status === 'available') entry.status = 'incomplete';
  }
  for (const issue of availability[here]?.issues ?? []) {
    if (isFault(issue, options)) report(`runtime.availability.${here}`, 'issue', { message: issue.message });
  }
  return { availability };
}

function packagesOf({ packages }: AppProcess): [string, AppPackage][] {
  const declared = isRecord(packages) ? Object.entries(packages) : [];
  return declared.filter((entry): entry is [string, AppPackage] => isRecord(entry[1]));
}

function isFault({ code }: RuntimeIssue, options: FileCheckOptions): boolean {
  if (options.importMode) return false;
  if (code.endsWith('_GRANT_REQUIRED')) return !options.allowExternalGrantRequired;
  const isUnavailable = code === 'EXTERNAL_PROJECT_UNAVAILABLE' || code === 'EXTERNAL_API_UNAVAILABLE';
  return !(isUnavailable && options.allowExternalUnavailable);
}
