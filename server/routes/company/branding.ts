import type { Express } from 'express';
import { DATA_DIR } from '../../config.ts';
import { getAsset, getPublicBranding } from '../../services/company/index.ts';
import { Refusal } from '../../shared/refusal.ts';

export function setupBrandingRoutes(app: Express): void {
  app.get('/api/branding/asset/:kind', (req, res) => {
    const asset = getAsset(DATA_DIR, req.params.kind);
    const { v } = req.query;
    if (!asset || (v !== undefined && v !== asset.sha256)) throw new Refusal(404, 'Brand asset not found');
    res.sendFile(asset.filePath, {
      dotfiles: 'allow',
      cacheControl: false,
      headers: {
        'Content-Type': 'image/png',
        'Content-Security-Policy': 'sandbox',
        'X-Content-Type-Options': 'nosniff',
        'Cache-Control': v === undefined ? 'no-cache' : 'private, max-age=31536000, immutable',
      },
    });
  });

  app.get('/api/branding', (_req, res) => {
    res.json(getPublicBranding(DATA_DIR));
  });
}
