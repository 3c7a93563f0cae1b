import { DATA_DIR } from '../../config.ts';
import { isRecord } from '../../shared/isRecord.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { fetchOutside, readBytes, retell } from '../../shared/outside/index.ts';
import {
  clearAsset,
  getAsset,
  getBrandSource,
  getPublicBranding,
  isSha256,
  saveAsset,
  setBrandSource,
  setBrandTitle,
} from './branding.ts';
import { BRAND_ASSET_KINDS, type BrandAssetKind } from './png.ts';

const MAX_IMAGE_BYTES = 5 * 1024 * 1024;
const SILENCE_LIMIT_MS = 10_000;

/** What a reply of the company server says of the brand. An older server leaves members out: they stay as they are. */
export interface BrandFields {
  brand_name?: unknown;
  brand_icon?: unknown;
  brand_splash?: unknown;
}

let update = new AbortController();

/** Shows the brand that the company server names from now on; newer news end the work on older ones. */
export function updateBrand(brand: BrandFields, serverUrl: string): void {
  endUpdate();
  applyBranding(brand, serverUrl, update.signal).catch(error => console.warn('[Branding]', messageOf(error)));
}

function endUpdate(): void {
  update.abort();
  update = new AbortController();
}

/** Takes the brand fields of a reply over. What can't be had or isn't sound leaves the image before it. */
export async function applyBranding(
  brand: BrandFields,
  serverUrl: string,
  signal?: AbortSignal,
): Promise<void> {
  const { origin } = new URL(serverUrl);
  const before = getBrandSource(DATA_DIR);
  const hasMoved = before !== null && before !== origin;
  // The brand of one company is never shown under another: until it is gone, its source stays noted.
  const isClean = await succeeds(() => {
    if (hasMoved) clearImages();
    applyBrandName(hasMoved && brand.brand_name === undefined ? null : brand.brand_name);
  });
  for (const kind of BRAND_ASSET_KINDS) {
    await succeeds(() => applyImage(kind, brand[`brand_${kind}`], origin, signal));
    if (signal?.aborted) return;
  }
  if (isClean) await succeeds(() => setBrandSource(DATA_DIR, origin));
}

export function applyBrandName(brandName: unknown): void {
  const before = getPublicBranding(DATA_DIR).title;
  setBrandTitle(DATA_DIR, brandName);
  const { title } = getPublicBranding(DATA_DIR);
  if (title !== before) console.log(`[Branding] The title is now "${title}"`);
}

/** Back to the system's own name and pictures, as after another member has taken the workbench over. */
export function forgetBrand(): void {
  endUpdate();
  applyBrandName(null);
  clearImages();
}

function clearImages(): void {
  for (const kind of BRAND_ASSET_KINDS) clearAsset(DATA_DIR, kind);
}

async function applyImage(
  kind: BrandAssetKind,
  image: unknown,
  origin: string,
  signal?: AbortSignal,
): Promise<void> {
  if (image === undefined) return;
  if (image === null) return clearAsset(DATA_DIR, kind);
  if (!isRecord(image) || typeof image.url !== 'string' || !isSha256(image.sha256)) {
    throw new Error('Invalid brand image descriptor');
  }
  if (getAsset(DATA_DIR, kind)?.sha256 === image.sha256) return;
  const url = new URL(image.url, origin);
  if (url.origin !== origin || url.pathname !== `/branding/${kind}.png`) {
    throw new Error('Invalid brand image descriptor');
  }
  const bytes = await httpDownload(url, signal);
  signal?.throwIfAborted();
  saveAsset(DATA_DIR, kind, bytes, image.sha256);
}

/** Brand images are public: no credentials, and no way to anywhere else. */
async function httpDownload(url: string | URL, signal?: AbortSignal): Promise<Buffer> {
  try {
    const response = await fetchOutside(url, {
      headers: { Accept: 'image/png' },
      redirect: 'manual',
      signal,
      silenceMs: SILENCE_LIMIT_MS,
    });
    if (response.status === 200) return await readBytes(response, MAX_IMAGE_BYTES);
    await response.body?.cancel();
    throw new Error(`Brand image download failed (HTTP ${response.status})`);
  } catch (error) {
    return retell(error, {
      SILENT: 'Brand image download timeout',
      TOO_LARGE: 'Brand image exceeds 5MB',
    });
  }
}

async function succeeds(change: () => void | Promise<void>): Promise<boolean> {
  try {
    await change();
    return true;
  } catch (error) {
    console.warn('[Branding]', messageOf(error));
    return false;
  }
}
