/*
 * Tests the limits of validatePng directly, then lets applyBranding fetch from a local company
 * server and looks at what remains: the cached branding, the files in the branding folder and
 * morlith.json. Before each test the title Acme and one icon are put in place, so a test starts
 * from a known brand and an empty request log.
 */
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { png, startCompanyServer } from '../../../testing/companyServer.ts';
import { DATA_DIR } from '../../config.ts';
import { getCachedBranding } from './branding.ts';
import { applyBranding } from './brandSync.ts';
import { validatePng } from './png.ts';

const company = await startCompanyServer();
afterAll(() => company[Symbol.asyncDispose]());

const MIB = 1024 * 1024;

// Each row has a kind, a picture and the expected error code, or null for a sound one. The pairs
// sit on the limits: 2 MiB passes for an icon and one byte more fails, 4096 pixels pass for a
// splash and 4097 fail. The name toString is inherited by plain objects, so a careless lookup by
// kind would find it.
test.each([
  ['icon', png(2048, 1, 2 * MIB), null],
  ['splash', png(4096, 4096), null],
  ['icon', png(1, 1, 2 * MIB + 1), 'INVALID_BRAND_IMAGE_SIZE'],
  ['icon', png(1, 1, 44), 'INVALID_BRAND_IMAGE_SIZE'],
  ['icon', png(0, 1), 'INVALID_BRAND_IMAGE_DIMENSIONS'],
  ['splash', png(4097, 1), 'INVALID_BRAND_IMAGE_DIMENSIONS'],
  ['icon', Buffer.concat([png(), Buffer.alloc(1)]), 'INVALID_PNG'],
  ['toString', png(), 'UNKNOWN_BRAND_ASSET'],
])('checks a picture for %s (case %#)', (kind, image, code) => {
  // In a PNG the width stands at byte 16, after the 8-byte signature and the length and type of
  // the first chunk.
  if (code) expect(() => validatePng(image, kind)).toThrow(code);
  else expect(validatePng(image, kind).width).toBe(image.readUInt32BE(16));
});

const hash = (image: Buffer) => createHash('sha256').update(image).digest('hex');
const icon = png(1);
const descriptor = (image: Buffer, url = '/branding/icon.png') => ({ url, sha256: hash(image) });
const pictures = () => readdirSync(join(DATA_DIR, 'branding'));

// Rewriting the pointer file drops title, source and icon entry, so the icon is fetched anew each
// time. The path /base/ doesn't matter, since just the origin of the server address is used.
beforeEach(async () => {
  // Another tool's member stays, whatever changes.
  writeFileSync(join(DATA_DIR, 'morlith.json'), '{"other": 1}');
  company.images['/branding/icon.png'] = icon;
  await applyBranding({ brand_name: ' Acme ', brand_icon: descriptor(icon) }, `${company.url}/base/`);
  company.requests.length = 0;
});

test('shows the brand that the server names, and fetches only what is new', async () => {
  const iconPath = join(DATA_DIR, 'branding', `icon-${hash(icon)}.png`);
  expect(getCachedBranding(DATA_DIR)).toEqual({ title: 'Acme', iconPath, splashPath: null });
  // The hash equals that of the cached icon, so applyImage returns before any download.
  await applyBranding({ brand_icon: descriptor(icon) }, company.url);
  expect(company.requests).toEqual([]);

  const next = png(2);
  company.images['/branding/icon.png'] = next;
  // A query is allowed, because the check compares origin and path alone.
  await applyBranding({ brand_icon: descriptor(next, '/branding/icon.png?v=2') }, company.url);
  expect(pictures()).toEqual([`icon-${hash(next)}.png`]);
  await applyBranding({ brand_name: null, brand_icon: null }, company.url);
  expect(getCachedBranding(DATA_DIR)).toEqual({ title: 'Vantrel', iconPath: null, splashPath: null });
  expect(pictures()).toEqual([]);
  const pointer = JSON.parse(readFileSync(join(DATA_DIR, 'morlith.json'), 'utf8'));
  expect(pointer).toEqual({ other: 1, title: 'Vantrel', brandSource: company.url });
});

test('a bad image changes nothing', async () => {
  const before = getCachedBranding(DATA_DIR);
  const next = png(2);
  const huge = png(1, 1, 5 * MIB + 1);
  // In turn: a hash in capitals, the path of another kind, another origin, bytes that don't match
  // the hash, a width of zero, one byte over the download limit, a picture the server lacks, and
  // no descriptor at all.
  const cases: [Buffer | undefined, unknown][] = [
    [next, { url: '/branding/icon.png', sha256: hash(next).toUpperCase() }],
    [next, descriptor(next, '/branding/splash.png')],
    [next, descriptor(next, `${company.storageUrl}/branding/icon.png`)],
    [next, descriptor(png(3))],
    [png(0), descriptor(png(0))],
    [huge, descriptor(huge)],
    [undefined, descriptor(next)],
    [next, 'icon.png'],
  ];
  for (const [image, brand_icon] of cases) {
    if (image) company.images['/branding/icon.png'] = image;
    else delete company.images['/branding/icon.png'];
    // A bad image doesn't reject here, it is caught and logged, so the test has to compare the
    // state before and after.
    await applyBranding({ brand_icon }, company.url);
    expect(getCachedBranding(DATA_DIR)).toEqual(before);
  }
  expect(pictures()).toEqual([`icon-${hash(icon)}.png`]);
});

test("never shows one company's brand under another", async () => {
  // The storage address serves as a second company. Its reply names nothing, yet the changed
  // origin alone clears the images and resets the title.
  await applyBranding({}, company.storageUrl);
  expect(getCachedBranding(DATA_DIR)).toEqual({ title: 'Vantrel', iconPath: null, splashPath: null });
});
