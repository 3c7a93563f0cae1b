/*
 * Reads an unpacked package and refuses it unless its parts agree with each other. The manifest
 * and the shell are read first, then come format, absence of facts, the release itself and its
 * definition. Dependencies and permissions are worked out anew from the definition and compared
 * with what the manifest declares, so the manifest can't announce less than the shell contains.
 * Example files come last, as they are the most to read.
 */
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { hashFile } from '../../../../shared/hashFile.ts';
import { isRecord } from '../../../../shared/isRecord.ts';
import type { ShellRelease } from '../../../../shared/records/twinShell.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { assertShellRelease, canonicalStringify } from '../../../../shared/twinProtocol/index.ts';
import { dependenciesFor, type MapDependencies } from '../dependencies.ts';
import type { MapExample } from '../examples.ts';
import { tooLarge } from '../export.ts';
import {
  FORMAT,
  FORMAT_VERSION,
  LOGICAL_KEY,
  MAX_EXAMPLE_BYTES,
  MAX_EXAMPLES,
  MAX_TEXT_BYTES,
} from '../limits.ts';
import { cleanPermissions } from '../permissions.ts';
import { type CheckedDefinition, checkDefinition } from './checkDefinition.ts';

export interface ReadPackage {
  manifest: Record<string, unknown>;
  release: ShellRelease;
  definition: CheckedDefinition;
  dependencies: MapDependencies;
  examples: MapExample[];
}

/** What a business did on one computer, and what it shares with a team. */
const KEPT_AT_HOME = ['facts', 'rows', 'executions', 'outbox', 'replicas', 'productionFacts'];

const refusal = (code: string, message: string) => new Refusal(400, message, { code });
/**
 * Only the top level is searched, which is why manifest, shell and definition are each passed in.
 * The name alone decides: an empty "rows" list is refused as well.
 */
const holdsFacts = (value: unknown) =>
  isRecord(value) && KEPT_AT_HOME.some(name => Object.hasOwn(value, name));

/** An unpacked package, of which everything was checked. */
export async function readPackage(folder: string): Promise<ReadPackage> {
  const [manifest, shell] = await Promise.all([
    readJson(join(folder, 'manifest.json')),
    readJson(join(folder, 'shell.json')),
  ]);
  // A manifest that is absent or no JSON arrives as null and ends here too.
  if (!isRecord(manifest) || manifest.format !== FORMAT || manifest.formatVersion !== FORMAT_VERSION) {
    throw refusal('UNSUPPORTED_MAP_FORMAT', '不是受支持的 .vnxmap v1 独立业务包');
  }
  // Both have to be stated; a manifest that leaves one out is refused.
  const isAlone = manifest.includesProductionFacts === false && manifest.synchronization === 'none';
  if (!isAlone || holdsFacts(manifest) || holdsFacts(shell)) {
    throw refusal('MAP_PACKAGE_WITH_FACTS', '独立分享包不得携带生产事实或同步副本');
  }
  const release = assertShellRelease(shell);
  const permissions = cleanPermissions(release.definition.permissions);
  const definition = checkDefinition(release.definition);
  const others = release.definition.externalDependencies ?? [];
  // An optional link to another business may stay open after the import. "required" has to be
  // exactly false, so an entry without it is refused.
  if (!Array.isArray(others) || !others.every(isOptionalLink)) {
    throw refusal('MAP_EXTERNAL_DEPENDENCY', '无法换绑的外部依赖不能进入独立包');
  }
  if (holdsFacts(release.definition)) throw refusal('MAP_PACKAGE_WITH_FACTS', '壳定义不得携带生产事实');
  const differs = (message: string) => refusal('MAP_MANIFEST_DIFFERS', message);
  if (manifest.releaseId !== release.releaseId) throw differs('包清单与壳版本不一致');
  const dependencies = dependenciesFor(release.definition);
  if (!isSame(dependencies, manifest.dependencies)) throw differs('包依赖清单与壳定义不一致');
  if (!isSame(permissions, manifest.permissions)) throw differs('包权限清单与壳定义不一致');
  const examples = await readExamples(folder, manifest.examples ?? []);
  return { manifest, release, definition, dependencies, examples };
}

/** Null for what is no JSON. */
async function readJson(file: string): Promise<unknown> {
  const stats = await stat(file).catch(() => null);
  if (!stats) return null;
  // The size is checked before anything is read, and outside the try, whose catch would turn this
  // refusal into null.
  if (stats.size > MAX_TEXT_BYTES) throw tooLarge();
  try {
    return JSON.parse(await readFile(file, 'utf8'));
  } catch {
    return null;
  }
}

const isOptionalLink = (item: unknown) =>
  isRecord(item) && item.kind === 'business_link' && item.required === false;

const isSame = (one: unknown, other: unknown) => canonicalStringify(one) === canonicalStringify(other);

async function readExamples(folder: string, listed: unknown): Promise<MapExample[]> {
  if (!Array.isArray(listed) || listed.length > MAX_EXAMPLES) {
    throw refusal('INVALID_EXAMPLES', '示例资源清单无效');
  }
  const examples: MapExample[] = [];
  for (const item of listed) {
    const { key, file } = isRecord(item) ? item : {};
    // The key has no slash and starts with a letter or digit, so the path joined below stays
    // within examples. "order" needs the file "examples/order"; "../x" fails the pattern.
    const isNamed = typeof key === 'string' && LOGICAL_KEY.test(key) && file === `examples/${key}`;
    if (!isNamed || examples.some(example => example.key === key)) {
      throw refusal('INVALID_EXAMPLES', '示例资源路径或逻辑键无效');
    }
    const example = item as MapExample;
    // A file that can't be found counts as empty, and empty examples are refused.
    const { size } = await stat(join(folder, 'examples', key)).catch(() => ({ size: 0 }));
    // The cheap comparisons stand first, so a file of the wrong size is never hashed.
    const isSound =
      size > 0 &&
      size <= MAX_EXAMPLE_BYTES &&
      size === example.size &&
      (await hashFile(join(folder, 'examples', key))) === example.sha256;
    if (!isSound) throw refusal('INVALID_EXAMPLES', '示例资源大小或 SHA-256 不匹配');
    examples.push(example);
  }
  return examples;
}
