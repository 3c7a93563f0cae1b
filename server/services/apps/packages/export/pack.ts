import type { Readable } from 'node:stream';
import { packArchive, refuseTooLarge } from '../../../../shared/archives/index.ts';
import { findTokens } from '../../../../shared/keys/index.ts';
import type { VerificationResult } from '../../../../shared/records/apps.ts';
import { Stage } from '../../../knowledge/index.ts';
import { storedKeys } from '../../authoring/credentials.ts';
import { getAppInputs } from '../../manifest/index.ts';
import { SHORTEST_SECRET } from '../findSecrets.ts';
import { toolsOf } from '../personas.ts';
import { portableRuntime } from '../portableRuntime.ts';
import { type AppReferences, collectReferences } from '../references.ts';
import { instructionsOf, readPersona, recordsOf } from '../texts.ts';
import { examine, existingJob, refuseFaults } from './check.ts';
import { type ExportDecisions, readDecisions } from './decisions.ts';
import { collectDependencies } from './dependencies.ts';
import { definitionsOf } from './documents.ts';
import { findUnused, isHidden, membersOf, ownFolders, skillFolders, withoutSecrets } from './files.ts';
import { packLibraries } from './libraries.ts';
import { buildManifest } from './manifest.ts';
import { planRewrites, rewriteRecord } from './rewrites.ts';

export interface Delivery {
  /** Whether it was proven that the app works where it is taken in. */
  ready: boolean;
  verification: VerificationResult;
}

export interface AppPackageStream extends Delivery {
  archive: Readable;
  name: string;
}

/** An app as a package for another workbench. All that can be refused is, before there is anything to read. */
export async function exportApp(appId: string, body: unknown = {}): Promise<AppPackageStream> {
  const job = existingJob(appId);
  const verification = await examine(job);
  const references = collectReferences(job);
  const decisions = withOwnKeys(readDecisions(body), references);
  const isDecided = (secret: string) => decisions.sensitive.some(({ value }) => value === secret);
  const rewrites = planRewrites(decisions, getAppInputs(job));
  const { secrets } = rewrites;
  const texts = instructionsOf(references).map(({ text }) => text);
  const { dependencies, docFolders } = await collectDependencies(decisions, rewrites, texts.join('\n'));
  const { bundled } = dependencies;
  const declaredTools = references.agentIds.flatMap(id => toolsOf(readPersona(id) ?? ''));
  // Programs know the fields of an app by another name.
  const forPrograms = secrets.map(({ from, to }) => ({ from, to: to.replace('{{', '{{input.') }));
  const content = { references, rewrites, dependencies, declaredTools: [...new Set(declaredTools)] };
  const runtime = rewriteRecord(portableRuntime(job), forPrograms);
  const manifest = rewriteRecord(buildManifest({ ...content, runtime }), secrets);
  await refuseFaults(job, manifest);

  const stage = new Stage();
  try {
    const files = (await membersOf(skillFolders(bundled.skills))).filter(file => !isHidden(file));
    const libraries = await packLibraries(
      bundled.libraries.map(({ id }) => id),
      stage,
    );
    const others = await membersOf(
      new Map([
        ...[...docFolders].map(([id, folder]): [string, string] => [`docs/${id}`, folder]),
        ...[...rewrites.resources].map(([name, path]): [string, string] => [`resources/${name}`, path]),
        ...ownFolders(manifest),
      ]),
    );
    refuseTooLarge([...files, ...libraries, ...others]);
    const definitions = definitionsOf(references, rewrites);
    const named = [JSON.stringify(manifest), ...definitions.map(({ text = '' }) => String(text))];
    const unused = await findUnused(secrets, named, [...files, ...others]);
    manifest.app.inputs = manifest.app.inputs?.filter(({ key }) => !unused.includes(`{{${key}}}`));
    const servers = manifest.dependencies!.bundled.mcpServers;
    const archive = packArchive(
      (async function* members() {
        yield { path: 'manifest.json', text: JSON.stringify(manifest, null, 2) };
        yield* definitions;
        if (servers.length > 0) yield { path: 'mcp-servers.json', text: JSON.stringify(servers, null, 2) };
        yield* withoutSecrets(files, secrets, isDecided);
        yield* libraries;
        yield* withoutSecrets(others, secrets, isDecided);
      })(),
    );
    archive.once('close', () => stage.remove());
    const count = (prefix: string) => definitions.filter(({ path }) => path.startsWith(prefix)).length;
    archive.once('end', () =>
      console.log(
        `[AppPackage] 导出完成: ${appId}（${job.title}），${count('plandecks/')} 卡片 / ${count('agents/')} Agent / ${bundled.resources.length} 资源`,
      ),
    );
    const name = `${safeTitle(job.appMeta?.title || job.title || 'app')}.vnxapp`;
    return { archive, name, ready: verification.ready === true, verification };
  } catch (error) {
    await stage.remove();
    throw error;
  }
}

/**
 * The keys of the app's programs may also stand in its files; short ones stand in many words. Tokens stay here even if
 * nobody has looked for them.
 */
function withOwnKeys(decisions: ExportDecisions, references: AppReferences): ExportDecisions {
  const keys = storedKeys(references.job).filter(key => key.length >= SHORTEST_SECRET);
  const texts = [...instructionsOf(references), ...recordsOf(references)];
  const tokens = texts.flatMap(({ text }) => findTokens(text).map(({ value }) => value));
  const undecided = tokens.filter(token => !decisions.sensitive.some(({ value }) => value === token));
  const stripped = [
    ...keys.map(value => ({ value, kind: 'API Key', action: 'strip' })),
    ...undecided.map(value => ({ value, kind: 'Access Token', action: 'strip' })),
  ];
  return { ...decisions, sensitive: [...decisions.sensitive, ...stripped] };
}

export const safeTitle = (title: string): string => title.replace(/[\s\\/:*?"<>|]+/g, '_');
