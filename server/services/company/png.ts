export type BrandAssetKind = 'icon' | 'splash';

const MIB = 1024 * 1024;
const LIMITS: Record<BrandAssetKind, { bytes: number; pixels: number }> = {
  icon: { bytes: 2 * MIB, pixels: 2048 },
  splash: { bytes: 5 * MIB, pixels: 4096 },
};
export const BRAND_ASSET_KINDS = Object.keys(LIMITS) as BrandAssetKind[];

/** A signature, a header chunk and an end chunk. */
const SMALLEST_PNG = 45;
const PNG_SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
const HEADER_LENGTH = 13;

export function isBrandAssetKind(kind: string): kind is BrandAssetKind {
  return Object.hasOwn(LIMITS, kind);
}

/** The size of a brand image; one that isn't a whole PNG, or is too large for its kind, is refused with a code. */
export function validatePng(image: Buffer, kind: string): { width: number; height: number } {
  if (!isBrandAssetKind(kind)) throw new Error('UNKNOWN_BRAND_ASSET');
  const { bytes, pixels } = LIMITS[kind];
  if (image.length < SMALLEST_PNG || image.length > bytes) throw new Error('INVALID_BRAND_IMAGE_SIZE');
  if (!isWholePng(image)) throw new Error('INVALID_PNG');
  const width = image.readUInt32BE(16);
  const height = image.readUInt32BE(20);
  if ([width, height].some(side => side === 0 || side > pixels)) {
    throw new Error('INVALID_BRAND_IMAGE_DIMENSIONS');
  }
  return { width, height };
}

function isWholePng(image: Buffer): boolean {
  return (
    image.subarray(0, 8).equals(PNG_SIGNATURE) &&
    image.readUInt32BE(8) === HEADER_LENGTH &&
    image.toString('latin1', 12, 16) === 'IHDR' &&
    image.toString('latin1', image.length - 8, image.length - 4) === 'IEND'
  );
}
