import { t } from '../../../../i18n/index.ts';
import type { AppPackage, AppProcess, AppRuntime } from '../../../../shared/records/appRuntime.ts';
import { type AppSettings, currentPlatform, externalProblem } from '../../declaration/index.ts';
import { type FailureText, ProgramFailure } from '../failure.ts';
import { environmentFor, SCRIPT_SWITCH } from './environment.ts';
import { nodeOptions } from './node.ts';
import { findFile, findPlace, type ProgramPlace, workingFolder } from './place.ts';
import { expander } from './placeholders.ts';

/** Where a program listens. */
export interface NamedPort {
  port: number;
  baseUrl: string;
}

/** What a program is told of the run that it belongs to. */
export interface LaunchContext extends Partial<NamedPort> {
  /** The folder of the app. */
  pkgDir: string;
  runId?: string;
  attempt?: number;
  /** Where it runs if it doesn't say. */
  defaultCwd?: string;
  sharedDataDir: string;
  componentDataDir: string;
  /** Whether it answers for the app. */
  primary?: boolean;
  namedPorts: Map<string, NamedPort>;
  /** Files for all programs, by the ids of their components; an empty path for one that isn't there. */
  resources: Map<string, string>;
}

interface Launch {
  job: AppSettings;
  runtime: AppRuntime;
  component: AppProcess;
  platform?: string;
  context: LaunchContext;
}

/** All that is needed to start a program: nothing else of the backend's environment reaches it. */
export interface LaunchPlan {
  executable: string;
  args: string[];
  env: Record<string, string>;
  cwd: string;
  package: AppPackage;
  root?: string;
}

/** Says why this program can't be started. */
export type RefusalOf = (
  code: string,
  why: FailureText,
  params?: Record<string, unknown>,
  facts?: { retryable: false },
) => ProgramFailure;

/** How to start a program of an app here and now. Made anew for each start, as the user may have allowed less since. */
export function createLaunchPlan({ job, runtime, component, context, ...launch }: Launch): LaunchPlan {
  const { id } = component;
  const platform = launch.platform ?? currentPlatform();
  const refusal: RefusalOf = (code, why, params, facts) =>
    new ProgramFailure(code, `${id}: ${t(`appPrograms.${why}`, params)}`, facts);
  const declared = component.packages?.[platform];
  if (!declared) throw refusal('PLATFORM_UNAVAILABLE', 'platformMissing', { platform });
  if (declared.external && declared.system === true) throw refusal('INVALID_RUNTIME', 'externalAndSystem');
  for (const resource of runtime.external ?? []) {
    const problem = resource.required === true && externalProblem(job, resource);
    if (problem) throw new ProgramFailure(problem.code, `${id}: ${problem.message}`, { retryable: false });
  }

  const place = findPlace(declared, { job, runtime, folder: context.pkgDir }, refusal);
  const expand = expander(job, runtime, context);
  const env = environmentFor(declared, { job, runtime, componentId: id }, context, expand);
  const given = (declared.args ?? []).map(arg => expand(String(arg)));
  const program = programOf({ component, declared, place }, refusal, () =>
    nodeOptions({ component, root: place.root! }, { job, runtime }, context, refusal),
  );
  return {
    executable: program.executable,
    args: [...program.args, ...given],
    env: { ...env, ...program.env },
    cwd: workingFolder(place, declared.cwd, context.defaultCwd, refusal),
    package: declared,
    root: place.root,
  };
}

interface Located {
  component: AppProcess;
  declared: AppPackage;
  place: ProgramPlace;
}

function programOf(
  { component, declared, place }: Located,
  refusal: RefusalOf,
  limits: () => string[],
): Pick<LaunchPlan, 'executable' | 'args' | 'env'> {
  const { entry, interpreter, executable } = declared;
  if (component.profile === 'node') {
    const script = findFile(place, entry, refusal);
    return { executable: process.execPath, args: [...limits(), script], env: { [SCRIPT_SWITCH]: '1' } };
  }
  if (component.profile === 'python') {
    const script = findFile(place, entry, refusal);
    const root = place.root!;
    const env = {
      PYTHONHOME: root,
      PYTHONPATH: root,
      PYTHONIOENCODING: 'utf-8',
      PYTHONDONTWRITEBYTECODE: '1',
    };
    return { executable: findFile(place, interpreter, refusal), args: [script], env };
  }
  return { executable: place.command ?? findFile(place, executable, refusal), args: [], env: {} };
}
