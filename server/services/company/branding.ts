import { createHash } from 'node:crypto';
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonFile, removeUnfinishedFiles, replaceFile, writeJsonFile } from '../../storage/jsonFile.ts';
import { type BrandAssetKind, isBrandAssetKind, validatePng } from './png.ts';

const DEFAULT_TITLE = 'Vantrel';

interface BrandAsset {
  filePath: string;
  sha256: string;
}

/** Names what is shown. The desktop shell watches this file, so it only ever changes whole. */
type BrandPointer = { title?: unknown; brandSource?: unknown } & Partial<
  Record<BrandAssetKind, { file?: unknown; sha256?: unknown }>
>;

/** What the page may know of the brand; no local paths. */
export function getPublicBranding(dataDir: string) {
  return {
    title: getTitle(dataDir),
    iconUrl: assetUrl(dataDir, 'icon'),
    splashUrl: assetUrl(dataDir, 'splash'),
  };
}

/** The brand for the desktop shell, which opens the images itself. */
export function getCachedBranding(dataDir: string) {
  return {
    title: getTitle(dataDir),
    iconPath: getAsset(dataDir, 'icon')?.filePath ?? null,
    splashPath: getAsset(dataDir, 'splash')?.filePath ?? null,
  };
}

/** The cached brand image of a kind, when the pointer file names a sound one. */
export function getAsset(dataDir: string, kind: string): BrandAsset | null {
  if (!isBrandAssetKind(kind)) return null;
  const { file, sha256 } = readPointer(dataDir)[kind] ?? {};
  if (!isSha256(sha256) || file !== assetName(kind, sha256)) return null;
  const filePath = join(brandFolder(dataDir), file);
  return existsSync(filePath) ? { filePath, sha256 } : null;
}

/** An absent name changes nothing; an empty one brings the system's own title back. */
export function setBrandTitle(dataDir: string, brandName: unknown): void {
  if (brandName === undefined) return;
  const title = (typeof brandName === 'string' && brandName.trim()) || DEFAULT_TITLE;
  if (readPointer(dataDir).title !== title) changePointer(dataDir, { title });
}

/** The origin of the company server that the brand came from. */
export function getBrandSource(dataDir: string): string | null {
  const { brandSource } = readPointer(dataDir);
  return typeof brandSource === 'string' && brandSource ? brandSource : null;
}

export function setBrandSource(dataDir: string, source: string): void {
  if (getBrandSource(dataDir) !== source) changePointer(dataDir, { brandSource: source });
}

/** Puts an image in the place of the one before it, which stays if the new one is no good. */
export function saveAsset(
  dataDir: string,
  kind: BrandAssetKind,
  image: Buffer,
  expectedSha256?: string,
): void {
  validatePng(image, kind);
  const sha256 = createHash('sha256').update(image).digest('hex');
  if (expectedSha256 && sha256 !== expectedSha256) throw new Error('BRAND_IMAGE_HASH_MISMATCH');
  const file = assetName(kind, sha256);
  replaceFile(join(brandFolder(dataDir), file), image);
  changePointer(dataDir, { [kind]: { file, sha256 } });
  removeAssets(dataDir, kind, file);
}

export function clearAsset(dataDir: string, kind: string): void {
  if (!isBrandAssetKind(kind)) return;
  if (readPointer(dataDir)[kind] !== undefined) changePointer(dataDir, { [kind]: undefined });
  removeAssets(dataDir, kind);
}

export function isSha256(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}

function getTitle(dataDir: string): string {
  const { title } = readPointer(dataDir);
  return typeof title === 'string' && title.trim() ? title : DEFAULT_TITLE;
}

function assetUrl(dataDir: string, kind: BrandAssetKind): string | null {
  const asset = getAsset(dataDir, kind);
  return asset && `/api/branding/asset/${kind}?v=${asset.sha256}`;
}

const assetName = (kind: BrandAssetKind, sha256: string) => `${kind}-${sha256}.png`;
const brandFolder = (dataDir: string) => join(dataDir, 'branding');
const pointerFile = (dataDir: string) => join(dataDir, 'morlith.json');

/** What can't be removed now is only unused, and goes with the next image. */
function removeAssets(dataDir: string, kind: BrandAssetKind, except?: string): void {
  const folder = brandFolder(dataDir);
  if (!existsSync(folder)) return;
  removeUnfinishedFiles(folder);
  try {
    for (const name of readdirSync(folder)) {
      const isOfKind = name.startsWith(`${kind}-`) && name.endsWith('.png');
      if (isOfKind && name !== except) rmSync(join(folder, name));
    }
  } catch (error) {
    console.warn('[Branding] An old image could not be removed:', (error as Error).message);
  }
}

function readPointer(dataDir: string): BrandPointer {
  return readJsonFile<BrandPointer>(pointerFile(dataDir), () => ({}));
}

function changePointer(dataDir: string, change: BrandPointer): void {
  writeJsonFile(pointerFile(dataDir), { ...readPointer(dataDir), ...change });
}
