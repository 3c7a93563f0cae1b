import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { packArchive } from '../../../shared/archives/index.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { ShellRelease } from '../../../shared/records/twinShell.ts';
import { Refusal } from '../../../shared/refusal.ts';
import { canonicalStringify } from '../../../shared/twinProtocol/index.ts';
import { CLIENT_VERSION } from '../../company/index.ts';
import { dependenciesFor } from './dependencies.ts';
import { describeExamples, examplesFolder } from './examples.ts';
import { FORMAT, FORMAT_VERSION, MAX_PACKAGE_BYTES, MAX_TEXT_BYTES } from './limits.ts';
import { cleanPermissions } from './permissions.ts';
import { buildLocalShell, type ShellOptions } from './shell/index.ts';

export interface MapPackage {
  archive: Readable;
  filename: string;
  release: ShellRelease;
}

/** One of the user's businesses as a package: its structure and chosen examples, but none of its rows and runs. */
export function packBusiness(
  businessId: string,
  { examples, ...options }: ShellOptions = {},
): Promise<MapPackage> {
  const { release, metadata } = buildLocalShell(businessId, options);
  return packRelease(release, examples ?? ownExamples(businessId, metadata.examples));
}

/**
 * Those that its own package has brought are known by the business, as the data folder may have been moved. One that is gone
 * doesn't keep the business here for ever.
 */
function ownExamples(businessId: string, stored: unknown): unknown {
  if (!Array.isArray(stored)) return [];
  const folder = examplesFolder(businessId);
  return stored
    .filter(isRecord)
    .map(example => ({ ...example, sourcePath: join(folder, String(example.key)) }))
    .filter(({ sourcePath }) => existsSync(sourcePath));
}

/** A release as a package. All that can be refused is, before there is anything to read. */
export async function packRelease(release: ShellRelease, chosen: unknown): Promise<MapPackage> {
  const { shellId, version, definition } = release;
  const examples = await describeExamples(chosen);
  const manifest = {
    format: FORMAT,
    formatVersion: FORMAT_VERSION,
    exportedAt: new Date().toISOString(),
    exportedFrom: { appVersion: CLIENT_VERSION, platform: process.platform },
    releaseId: release.releaseId,
    shell: { shellId, version },
    dependencies: dependenciesFor(definition),
    permissions: definition.permissions ?? cleanPermissions(null),
    minimumClientVersion: definition.minimumClientVersion ?? null,
    verification: definition.verification ?? { status: 'not_run' },
    includesProductionFacts: false,
    synchronization: 'none',
    examples: examples.map(({ sourcePath, ...example }) => example),
  };
  const texts = [JSON.stringify(manifest, null, 2), canonicalStringify(release)] as const;
  refuseUnreadable(texts, examples);
  const archive = packArchive([
    { path: 'manifest.json', text: texts[0] },
    { path: 'shell.json', text: texts[1] },
    ...examples.map(({ file, sourcePath }) => ({ path: file, file: sourcePath })),
  ]);
  return { archive, filename: fileNameFor(definition.businesses?.[0]?.name, version), release };
}

/** No workbench would take it in. */
function refuseUnreadable(texts: readonly string[], examples: { size: number }[]): void {
  const sizes = texts.map(text => Buffer.byteLength(text));
  const total = [...sizes, ...examples.map(({ size }) => size)].reduce((sum, size) => sum + size, 0);
  if (total > MAX_PACKAGE_BYTES || sizes.some(size => size > MAX_TEXT_BYTES)) throw tooLarge();
}

export const tooLarge = () =>
  new Refusal(400, '独立业务包超过 256 MiB 限制', { code: 'MAP_PACKAGE_TOO_LARGE' });

function fileNameFor(name = 'business-twin', version: string): string {
  // Cut within a pair, half a character would be left.
  const readable = name
    .replace(/[\\/:*?"<>|\s]+/g, '_')
    .slice(0, 80)
    .replace(/[\ud800-\udbff]$/, '');
  return `${readable || 'business-twin'}-${version}.vnxmap`;
}
