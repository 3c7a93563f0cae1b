/*
 * Builds the release of a business from its current rows. The business and the version are checked
 * first, then metadata and content are read, turned into a definition and wrapped by
 * createShellRelease. The dependencies are worked out from that same definition, so they match
 * what the release contains.
 */
import { getBusiness } from '../../../../models/map/businesses.ts';
import type { ShellRelease } from '../../../../shared/records/twinShell.ts';
import { Refusal } from '../../../../shared/refusal.ts';
import { createShellRelease } from '../../../../shared/twinProtocol/index.ts';
import { dependenciesFor, type MapDependencies } from '../dependencies.ts';
import { type MetadataOptions, type PackageMetadata, readMetadata } from '../metadata.ts';
import { readContent } from './content.ts';
import { defineBusiness } from './definition.ts';

export interface ShellOptions extends MetadataOptions {
  version?: unknown;
  shellId?: string;
}

export interface LocalShell {
  release: ShellRelease;
  dependencies: MapDependencies;
  metadata: PackageMetadata;
}

/** The structure of one of the user's businesses as it stands, for a package or a team. Unchanged, it is the same again. */
export function buildLocalShell(businessId: string, options: ShellOptions = {}): LocalShell {
  // Defaults stand in for undefined only; a null version goes on to the check below and is
  // refused. The remaining options are passed to readMetadata.
  const { version = '1.0.0', shellId = `local:${businessId}`, ...others } = options;
  const business = getBusiness(businessId);
  if (!business) throw new Refusal(404, '业务不存在', { code: 'BUSINESS_NOT_FOUND' });
  // Three numbers are required, and a suffix must start with - or +. So 2.0.0-beta.1 passes and
  // 1.0 doesn't.
  if (typeof version !== 'string' || !/^\d+\.\d+\.\d+(?:[-+].*)?$/.test(version)) {
    throw new Refusal(400, '壳版本必须使用语义化版本号', { code: 'INVALID_SHELL_VERSION' });
  }
  const metadata = readMetadata(business, others);
  const definition = defineBusiness(readContent(business), metadata);
  const release = createShellRelease({ shellId, version, definition });
  return { release, dependencies: dependenciesFor(definition), metadata };
}
