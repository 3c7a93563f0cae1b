import type { AppRuntime, ExternalResource } from '../../../../shared/records/appRuntime.ts';
import { type AppSettings, externalBinding, externalProblem } from '../../declaration/index.ts';
import type { LaunchContext } from './index.ts';

/** The value of a field of the app as its author or user has set it. */
export function inputValue(job: AppSettings, key: string): string {
  const { inputs } = job?.appMeta ?? {};
  const field = Array.isArray(inputs) ? inputs.find(input => input?.key === key) : undefined;
  return String(field?.default ?? '');
}

/** What outside resources the program may know of. */
export const usableExternal = (job: AppSettings, { external = [] }: AppRuntime): ExternalResource[] =>
  external.filter(resource => !externalProblem(job, resource));

/** Fills in what an app can only know where it runs. */
export function expander(
  job: AppSettings,
  runtime: AppRuntime,
  { port, baseUrl, sharedDataDir, componentDataDir, resources }: LaunchContext,
): (text: string) => string {
  const external = runtime.external ?? [];
  // These values reach a program through variables of their own, and only if the user allows it.
  const isOwned = (key: string) =>
    external.some(resource => {
      const own = resource.kind === 'api' ? [resource.url] : [resource.path];
      const credential = resource.kind === 'api' && resource.credentialInput;
      return credential === key || own.includes(`{{input.${key}}}`);
    });
  const usable = usableExternal(job, runtime);
  const bound = (kind: string, key: string) => {
    if (kind === 'input') return isOwned(key) ? '' : inputValue(job, key);
    const resource = usable.find(({ id }) => id === key);
    return (resource && externalBinding(job, resource)) ?? '';
  };
  const own: Record<string, string> = {
    PORT: String(port ?? ''),
    BASE_URL: baseUrl ?? '',
    DATA_DIR: sharedDataDir,
    COMPONENT_DATA_DIR: componentDataDir,
  };
  return text =>
    text
      .replace(/\{\{(input|external)\.([\w-]+)\}\}/g, (_all, kind, key) => bound(kind, key))
      .replace(/\{\{(PORT|BASE_URL|DATA_DIR|COMPONENT_DATA_DIR)\}\}/g, (_all, name) => own[name]!)
      .replace(/\{\{resource\.([\w-]+)\}\}/g, (_all, id) => resources.get(id) ?? '');
}
