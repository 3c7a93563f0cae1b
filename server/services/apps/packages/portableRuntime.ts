import { isAbsolute } from 'node:path';
import { t } from '../../../i18n/index.ts';
import type { AppRuntime, ExternalResource } from '../../../shared/records/appRuntime.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { normalizeRuntime } from '../manifest/index.ts';
import { findSecrets } from './findSecrets.ts';

/** The programs as another workbench may know them: without paths of this computer; refused when a key is in them. */
export function portableRuntime({ appMeta }: Job): AppRuntime | null {
  const declared = normalizeRuntime(appMeta?.runtime);
  if (!declared) return null;
  const { external } = declared;
  const runtime = { ...declared, ...(external && { external: external.map(withoutPlace) }) };
  const text = JSON.stringify(runtime).replace(/\{\{(?:input|external)\.[\w-]+\}\}/g, 'x');
  if (external?.some(hasLogin) || findSecrets([{ label: 'runtime', text }]).length > 0) {
    throw new Refusal(500, t('appPackage.secretsInRuntime'), { code: 'APP_RUNTIME_SECRETS' });
  }
  return runtime;
}

const withoutPlace = (resource: ExternalResource): ExternalResource =>
  resource.kind === 'project' && resource.path && isAbsolute(resource.path)
    ? { ...resource, path: `{{external.${resource.id}}}` }
    : resource;

/** An address may carry a name and a password. */
function hasLogin(resource: ExternalResource): boolean {
  if (resource.kind !== 'api' || !/^https?:\/\//.test(resource.url ?? '')) return false;
  const url = URL.parse(resource.url!);
  return Boolean(url?.username || url?.password);
}
