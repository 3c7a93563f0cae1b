import { readRecord } from '../../../models/jsonColumns.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { MapBusiness } from '../../../shared/records/map.ts';
import type { ShellDefinition } from '../../../shared/records/twinShell.ts';
import { cleanPermissions, type PackagePermissions } from './permissions.ts';

/** What belongs to a business beside its structure. A package brings it, and it travels on with the next one. */
export interface PackageMetadata extends Pick<ShellDefinition, 'views' | 'migrations' | 'guide'> {
  permissions: PackagePermissions;
  minimumClientVersion: string | null;
  verification: Record<string, unknown>;
  examples: unknown;
}

/** Each that is given, be it null, counts in place of what is stored. */
export type MetadataOptions = { [Name in keyof PackageMetadata]?: unknown };

export function readMetadata(
  { package_json }: Pick<MapBusiness, 'package_json'>,
  options: MetadataOptions = {},
): PackageMetadata {
  const { views, migrations, guide, permissions, minimumClientVersion, verification, examples } = {
    ...readRecord<Record<string, unknown>>(package_json),
    ...Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined)),
  };
  return {
    ...(Array.isArray(views) && { views }),
    ...(Array.isArray(migrations) && { migrations }),
    ...(typeof guide === 'string' && guide && { guide }),
    permissions: cleanPermissions(permissions),
    minimumClientVersion: typeof minimumClientVersion === 'string' ? minimumClientVersion || null : null,
    verification: isRecord(verification) ? verification : { status: 'not_run' },
    examples: examples ?? [],
  };
}
