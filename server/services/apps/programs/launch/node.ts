import type { AppPackage, AppProcess, AppRuntime } from '../../../../shared/records/appRuntime.ts';
import type { AppSettings } from '../../declaration/index.ts';
import type { LaunchContext, Refuse } from './index.ts';

/** Whether the Node that runs the backend, and the scripts of apps, knows an option. */
const knows = (option: string): boolean => process.allowedNodeEnvironmentFlags.has(option);

interface Script {
  component: AppProcess;
  declared: AppPackage;
  root: string;
}

/** What a script may do: it reads its own files, and writes only its data. */
export function nodeOptions(
  { component, declared, root }: Script,
  { job, runtime }: { job: AppSettings; runtime: AppRuntime },
  { sharedDataDir }: LaunchContext,
  refuse: Refuse,
): string[] {
  const capabilities = component.capabilities ?? [];
  const { permissions, granted } = job?.appMeta ?? {};
  if (capabilities.includes('network') && !(permissions?.network === true && granted?.network === true)) {
    throw refuse('NETWORK_GRANT_REQUIRED', 'networkNotGranted');
  }
  if (capabilities.includes('child-process') && !knows('--allow-child-process')) {
    throw refuse('CHILD_PROCESS_UNSUPPORTED', 'noChildProcesses');
  }
  const project = runtime.external?.find(({ id }) => id === declared.external);
  const canWriteProject = project?.kind === 'project' && project.access === 'read-write';
  const writable = [sharedDataDir, ...(canWriteProject ? [root] : [])];
  return [
    knows('--permission') ? '--permission' : '--experimental-permission',
    `--allow-fs-read=${root}`,
    `--allow-fs-read=${sharedDataDir}`,
    ...writable.sort((one, other) => other.length - one.length).map(folder => `--allow-fs-write=${folder}`),
    // Without it no program could open its port. Whether an app may use the network is for its user to say.
    ...(knows('--allow-net') ? ['--allow-net'] : []),
    ...(capabilities.includes('addons') ? ['--allow-addons'] : []),
    ...(capabilities.includes('child-process') ? ['--allow-child-process'] : []),
  ];
}
