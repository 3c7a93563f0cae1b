/*
 * Builds the variables of one program from scratch: of the host's own, only PATH and the few in
 * HOST_VARIABLES get through. What the app declares goes in first, then what the run dictates,
 * then external resources, files and ports, so the order decides who wins. createLaunchPlan lays
 * the variables of the profile, such as PYTHONPATH, over the result.
 */
import { programEnvironment } from '../../../../config.ts';
import type { AppPackage, AppRuntime } from '../../../../shared/records/appRuntime.ts';
import { type AppSettings, externalBinding, isOwnVariable } from '../../declaration/index.ts';
import type { LaunchContext } from './index.ts';
import { inputValue, usableExternal } from './placeholders.ts';

/** Makes the desktop shell's program run a script, as Node does. */
export const SCRIPT_SWITCH = 'ELECTRON_RUN_AS_NODE';

/** Passed on where the app doesn't set them itself. */
const HOST_VARIABLES = ['HOME', 'SYSTEMROOT', 'TEMP', 'TMP', 'APPDATA', 'LOCALAPPDATA'];

/** With these an app could open to its script what the user hasn't. */
const opensMore = (name: string, value: string): boolean =>
  name === 'NODE_OPTIONS' && /--(?:no-)?(?:experimental-)?(?:allow|permission)/.test(value);

/** All variables that a program gets: nothing else of the backend's own reaches it. */
export function environmentFor(
  declared: AppPackage,
  { job, runtime, componentId }: { job: AppSettings; runtime: AppRuntime; componentId: string },
  context: LaunchContext,
  expand: (text: string) => string,
): Record<string, string> {
  const host = programEnvironment();
  const env: Record<string, string> = { PATH: host.PATH ?? '', NODE_ENV: 'production' };
  for (const [name, value] of Object.entries(declared.env ?? {})) {
    const expanded = expand(String(value));
    // Checked after expansion, as a placeholder may bring in the very flag that opensMore looks
    // for.
    if (!isOwnVariable(name) && !opensMore(name, expanded)) env[name] = expanded;
  }
  Object.assign(env, {
    VNXAPP_DATA_DIR: context.sharedDataDir,
    VNXAPP_COMPONENT_DATA_DIR: context.componentDataDir,
    VNXAPP_COMPONENT_ID: componentId,
    VNXAPP_RUN_ID: context.runId ?? '',
    VNXAPP_ATTEMPT: String(context.attempt ?? 1),
  });
  // Fills gaps only: a HOME that the app has set stays, even an empty one, and a host variable
  // without a value is left out.
  for (const name of HOST_VARIABLES) if (host[name]) env[name] ??= host[name];

  for (const resource of usableExternal(job, runtime)) {
    const name = `VNXAPP_EXTERNAL_${asVariable(resource.id)}`;
    // A usable resource that is bound to nothing still gets its variable, but an empty one.
    env[name] = externalBinding(job, resource) ?? '';
    if (resource.kind === 'api' && resource.credentialInput) {
      env[`${name}_CREDENTIAL`] = inputValue(job, resource.credentialInput);
    }
  }
  for (const [id, path] of context.resources) if (path) env[`VNXAPP_RESOURCE_${asVariable(id)}`] = path;
  for (const [name, { port, baseUrl }] of context.namedPorts) {
    env[`VNXAPP_PORT_${asVariable(name)}`] = String(port);
    env[`VNXAPP_BASE_URL_${asVariable(name)}`] = baseUrl;
  }
  // Comes last, so that the primary program is told the port of this run, whatever PORT the app
  // declares.
  if (context.primary) {
    env.PORT = String(context.port ?? '');
    env.VNXAPP_BASE_URL = context.baseUrl ?? '';
  }
  return env;
}

/**
 * The id big-file becomes BIG_FILE, as in VNXAPP_RESOURCE_BIG_FILE.
 */
const asVariable = (id: string): string => id.replaceAll('-', '_').toUpperCase();
