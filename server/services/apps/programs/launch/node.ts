import { realpathSync } from 'node:fs';
import { resolve } from 'node:path';
import type { AppProcess, AppRuntime } from '../../../../shared/records/appRuntime.ts';
import { type AppSettings, externalBinding, inside } from '../../declaration/index.ts';
import type { LaunchContext, RefusalOf } from './index.ts';
import { usableExternal } from './placeholders.ts';

/** Whether the Node that runs the backend, and the scripts of apps, knows an option. */
const knows = (option: string): boolean => process.allowedNodeEnvironmentFlags.has(option);

interface Script {
  component: AppProcess;
  root: string;
}

/** What a script may do: it has its own files, its data, and the projects that the user has allowed the app. */
export function nodeOptions(
  { component, root }: Script,
  { job, runtime }: { job: AppSettings; runtime: AppRuntime },
  { sharedDataDir }: LaunchContext,
  refusal: RefusalOf,
): string[] {
  const capabilities = component.capabilities ?? [];
  const { permissions, granted } = job?.appMeta ?? {};
  if (capabilities.includes('network') && !(permissions?.network === true && granted?.network === true)) {
    throw refusal('NETWORK_GRANT_REQUIRED', 'networkNotGranted');
  }
  if (capabilities.includes('child-process') && !knows('--allow-child-process')) {
    throw refusal('CHILD_PROCESS_UNSUPPORTED', 'noChildProcesses');
  }
  const projects = findProjects(job, runtime);
  const writable = new Set([
    sharedDataDir,
    ...projects.filter(({ canWrite }) => canWrite).map(({ folder }) => folder),
  ]);
  return [
    knows('--permission') ? '--permission' : '--experimental-permission',
    ...inOrder([root, sharedDataDir], projects).map(folder => `--allow-fs-read=${folder}`),
    ...[...writable]
      .sort((one, other) => other.length - one.length)
      .map(folder => `--allow-fs-write=${folder}`),
    // Without it no program could open its port. Whether an app may use the network is for its user to say.
    ...(knows('--allow-net') ? ['--allow-net'] : []),
    ...(capabilities.includes('addons') ? ['--allow-addons'] : []),
    ...(capabilities.includes('child-process') ? ['--allow-child-process'] : []),
  ];
}

interface Project {
  folder: string;
  canWrite: boolean;
}

/** Under the name that the script is told, and where that leads: Node knows a folder by the path that is asked for. */
const findProjects = (job: AppSettings, runtime: AppRuntime): Project[] =>
  usableExternal(job, runtime).flatMap(resource => {
    if (resource.kind !== 'project') return [];
    const place = externalBinding(job, resource)!;
    const canWrite = resource.access === 'read-write';
    return [...new Set([realpathSync(place), resolve(place)])].map(folder => ({ folder, canWrite }));
  });

/** Node can't list a folder that was allowed after one inside it. */
function inOrder(own: string[], projects: Project[]): string[] {
  const folders = projects.map(({ folder }) => folder).sort((one, other) => one.length - other.length);
  const isAround = (folder: string) => own.some(path => inside(path, folder));
  return [...new Set([...folders.filter(isAround), ...own, ...folders])];
}
