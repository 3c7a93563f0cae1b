import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { currentLocale, t } from '../../../../i18n/index.ts';
import { refuseTooLarge } from '../../../../shared/archives/index.ts';
import { isRecord } from '../../../../shared/isRecord.ts';
import type { AppManifest } from '../../../../shared/records/apps.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { disk } from '../../disk/index.ts';
import { FORMAT, type ManifestFindings } from '../../validator/index.ts';
import { agentsOfPage } from '../pageAgents.ts';
import { _reconcilePaths } from '../reconcilePaths.ts';

/** Packages have one for each file that came from outside the app. */
const MAX_PATHS = 2000;
/** All that it lists of agents, steps, documents and servers: whoever looks at the app later waits for each of them. */
const MAX_LISTED = 10_000;
/** In characters: each path is looked for in all texts, and everything else waits meanwhile. */
const MAX_SEARCHED = 2e9;
/** Of cards and workflows each. No app has as many, and every one of them takes its time. */
const MAX_DEFINITIONS = 1000;
/** Every agent of the user reads of all others. */
const MAX_AGENTS = 200;

/** An unpacked package whose manifest was checked. */
export class AppPackage {
  readonly folder: string;
  readonly manifest: AppManifest;
  readonly findings: ManifestFindings;
  /** The definition of the app itself, and its steps. */
  readonly job: Record<string, unknown>;
  readonly steps: unknown;
  readonly #resources: string[];
  #searched = 0;

  constructor(folder: string, manifest: AppManifest, findings: ManifestFindings) {
    this.folder = folder;
    this.manifest = manifest;
    this.findings = findings;
    this.#resources = this.list('resources');
    const stored = this.read('job.json');
    const { job, steps } = isRecord(stored) ? stored : {};
    this.job = isRecord(job) ? job : {};
    this.steps = steps;
  }

  path = (...segments: string[]): string => join(this.folder, ...segments);

  has = (...segments: string[]): boolean => existsSync(this.path(...segments));

  /** What is directly in one of its folders. */
  list(folder: string): string[] {
    return this.has(folder) ? readdirSync(this.path(folder)) : [];
  }

  /** The Markdown files of a folder by the ids that they are named after, as they read here. */
  texts(folder: string): [id: string, text: string][] {
    return this.list(folder)
      .filter(name => name.endsWith('.md'))
      .map(name => [name.slice(0, -3), this.reconcile(readFileSync(this.path(folder, name), 'utf8'))]);
  }

  /** Null for what isn't there or no JSON. */
  read(...segments: string[]): unknown {
    try {
      return JSON.parse(readFileSync(this.path(...segments), 'utf8'));
    } catch {
      return null;
    }
  }

  reconcile = (text: string): string => {
    const { pathMap } = this.manifest;
    this.#searched += text.length * (Array.isArray(pathMap) ? pathMap.length : 0);
    refuseTooLarge([{ bytes: this.#searched }], MAX_SEARCHED);
    return _reconcilePaths(text, pathMap, this.#resources);
  };
}

/** Reads what was unpacked; refused if no app can be made of it. */
export async function readPackage(folder: string): Promise<AppPackage> {
  const file = join(folder, 'manifest.json');
  if (!existsSync(file)) throw invalid('missingManifest');
  const manifest: unknown = parse(readFileSync(file, 'utf8'));
  if (!isRecord(manifest) || manifest.format !== FORMAT) throw invalid('invalidPackage');
  if (Array.isArray(manifest.pathMap) && manifest.pathMap.length > MAX_PATHS) throw invalid('invalidPackage');
  const options = { pkgDir: folder, importMode: true };
  const findings = await disk.validate(manifest, options, currentLocale());
  if (findings.errors.length > 0) {
    const faults = findings.errors.slice(0, 5).join('；');
    throw new Refusal(400, t('appPackage.manifestFaults', { faults }), { code: 'APP_INVALID' });
  }
  const source = new AppPackage(folder, manifest as unknown as AppManifest, findings);
  if (isCrowded(source)) throw invalid('invalidPackage');
  return source;
}

function isCrowded(source: AppPackage): boolean {
  const most = {
    agents: MAX_AGENTS,
    plandecks: MAX_DEFINITIONS,
    workflows: MAX_DEFINITIONS,
    resources: MAX_PATHS,
  };
  if (Object.entries(most).some(([folder, limit]) => source.list(folder).length > limit)) return true;
  const { permissions, dependencies } = source.manifest;
  const workflows = source.list('workflows').map(name => source.read('workflows', name));
  const crew = source.read('crew.json');
  const lists = [
    source.steps,
    ...workflows.map(workflow => isRecord(workflow) && workflow.steps),
    ...(isRecord(crew) ? [crew.agentIds, crew.tasks] : []),
    source.read('mcp-servers.json'),
    dependencies?.bundled?.docs,
    permissions?.agents,
    agentsOfPage(source.path('ui')),
  ];
  return lists.reduce<number>((sum, list) => sum + (Array.isArray(list) ? list.length : 0), 0) > MAX_LISTED;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Refusal(400, (error as Error).message, { code: 'APP_PACKAGE_INVALID' });
  }
}

const invalid = (why: 'missingManifest' | 'invalidPackage'): Refusal =>
  new Refusal(400, t(`appPackage.${why}`), { code: 'APP_PACKAGE_INVALID' });
