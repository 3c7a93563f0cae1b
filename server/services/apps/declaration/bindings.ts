import { existsSync } from 'node:fs';
import { t } from '../../../i18n/index.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { ExternalResource, RuntimeIssue } from '../../../shared/records/appRuntime.ts';
import type { AppMeta } from '../../../shared/records/apps.ts';
import { isBinding } from './external.ts';

/** The app whose settings count: its bindings, its inputs and what its user allows. */
export type AppSettings = { appMeta: AppMeta | null } | null | undefined;

/** Where an outside resource is on this machine; null when nobody has said so. */
export function externalBinding(job: AppSettings, declared?: ExternalResource | null): string | null {
  if (!declared) return null;
  const { runtimeBindings, inputs } = job?.appMeta ?? {};
  const stored = runtimeBindings?.[declared.id];
  const bound = isRecord(stored) ? stored.value : stored;
  if (typeof bound === 'string' && bound) return bound;
  const own = declared.kind === 'project' ? declared.path : declared.url;
  if (!own || !isBinding(own)) return own || null;
  const input = /^\{\{input\.(.+)\}\}$/.exec(own)?.[1];
  const fields = Array.isArray(inputs) ? inputs : [];
  const value = input && fields.find(field => field?.key === input)?.default;
  return value === undefined || value === null || value === '' ? null : String(value);
}

/** Whether the app asks for the resource and its user allows it. */
export function externalGranted(job: AppSettings, declared?: ExternalResource | null): boolean {
  const { permissions, granted } = job?.appMeta ?? {};
  const holds = (list: unknown) => Array.isArray(list) && list.includes(declared?.id);
  return Boolean(declared) && holds(permissions?.runtimeExternal) && holds(granted?.runtimeExternal);
}

/** Why a resource can't be used now; null when it can. No address is ever asked. */
export function externalProblem(job: AppSettings, declared?: ExternalResource | null): RuntimeIssue | null {
  if (!declared) return { code: 'INVALID_RUNTIME', message: t('appFaults.externalMissing') };
  const place = externalBinding(job, declared);
  const isProject = declared.kind === 'project';
  if (!place || (isProject && !existsSync(place))) {
    return isProject
      ? { code: 'EXTERNAL_PROJECT_UNAVAILABLE', message: t('appFaults.projectUnavailable') }
      : { code: 'EXTERNAL_API_UNAVAILABLE', message: t('appFaults.apiUnavailable') };
  }
  if (externalGranted(job, declared)) return null;
  return isProject
    ? { code: 'EXTERNAL_PROJECT_GRANT_REQUIRED', message: t('appFaults.projectNotGranted') }
    : { code: 'EXTERNAL_API_GRANT_REQUIRED', message: t('appFaults.apiNotGranted') };
}
