import type { AppRuntime } from '../../../../shared/records/appRuntime.ts';
import type { AppDependencies, AppInput, AppManifest } from '../../../../shared/records/apps.ts';
import { CLIENT_VERSION } from '../../../company/index.ts';
import { formatVersionFor, getAppInputs, normalizeUi } from '../../manifest/index.ts';
import { FORMAT } from '../../validator/index.ts';
import type { AppReferences } from '../references.ts';
import type { Rewrites } from './rewrites.ts';

interface Content {
  references: AppReferences;
  rewrites: Rewrites;
  runtime: AppRuntime | null;
  dependencies: AppDependencies;
  declaredTools: string[];
}

/** The first entry of a package, which says what the app is and what comes with it. */
export function buildManifest(content: Content): AppManifest {
  const { references, rewrites, runtime, dependencies, declaredTools } = content;
  const { job, copies } = references;
  const meta = job.appMeta ?? {};
  const ui = normalizeUi(meta.ui, meta.runtime);
  const { permissions, verification } = meta;
  const hasWorkflows = copies.length > 0 || meta.container === true;
  return {
    format: FORMAT,
    formatVersion: formatVersionFor({ ui, runtime, verification }),
    exportedAt: new Date().toISOString(),
    exportedFrom: { appVersion: CLIENT_VERSION, platform: process.platform },
    app: {
      id: job.id,
      title: meta.title || job.title,
      description: job.description ?? '',
      tagline: meta.tagline ?? '',
      themeColor: meta.themeColor ?? '',
      buttonText: meta.buttonText ?? '',
      inputs: portableInputs([...getAppInputs(job), ...rewrites.inputs], runtime),
    },
    requiredTools: [],
    agentDeclaredTools: declaredTools,
    dependencies,
    pathMap: rewrites.paths.filter(({ to }) => to.startsWith('./')),
    ...(permissions && { permissions }),
    ...(ui && { ui }),
    ...(runtime && { runtime }),
    ...(verification && { verification }),
    ...(hasWorkflows && {
      workflows: copies.map(({ alias, job: copy, sort }, index) => ({
        alias,
        title: copy.title || alias,
        sort: sort ?? index,
      })),
    }),
  };
}

/** Whoever takes the app in has keys of his own. */
function portableInputs(inputs: AppInput[], runtime: AppRuntime | null): AppInput[] {
  const keys = (runtime?.external ?? []).map(resource => resource.kind === 'api' && resource.credentialInput);
  return inputs.map(input => {
    if (!keys.includes(input.key)) return input;
    const { default: _own, ...field } = input;
    return { ...field, required: true };
  });
}
