import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonFile } from '../../storage/jsonFile.ts';

const DEFAULT_TITLE = 'Vantrel';

export type BrandAssetKind = 'icon' | 'splash';

interface BrandAsset {
  path: string;
  sha256: string;
}

type BrandPointer = { title?: unknown } & Partial<
  Record<BrandAssetKind, { file?: unknown; sha256?: unknown }>
>;

/** What the page may know of the brand; no local paths. */
export function getPublicBranding(dataDir: string) {
  const { title } = readPointer(dataDir);
  return {
    title: typeof title === 'string' && title.trim() ? title : DEFAULT_TITLE,
    iconUrl: assetUrl(dataDir, 'icon'),
    splashUrl: assetUrl(dataDir, 'splash'),
  };
}

/** The cached brand image of a kind, when the pointer file names a sound one. */
export function getAsset(dataDir: string, kind: string): BrandAsset | null {
  if (kind !== 'icon' && kind !== 'splash') return null;
  const { file, sha256 } = readPointer(dataDir)[kind] ?? {};
  if (typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/.test(sha256) || file !== `${kind}-${sha256}.png`)
    return null;
  const path = join(dataDir, 'branding', file);
  return existsSync(path) ? { path, sha256 } : null;
}

function assetUrl(dataDir: string, kind: BrandAssetKind): string | null {
  const asset = getAsset(dataDir, kind);
  return asset && `/api/branding/asset/${kind}?v=${asset.sha256}`;
}

function readPointer(dataDir: string): BrandPointer {
  return readJsonFile<BrandPointer>(join(dataDir, 'morlith.json'), () => ({}));
}
