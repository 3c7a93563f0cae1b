import { existsSync, statSync } from 'node:fs';
import { dirname, extname, resolve, sep } from 'node:path';
import express, { type Express } from 'express';
import { DATA_DIR, UPLOADS_DIR } from '../config.ts';
import { tellFailuresAs } from '../middleware/errors.ts';
import { upload } from '../middleware/upload.ts';
import { openWithSystem } from '../shared/openWithSystem.ts';
import { Refusal } from '../shared/refusal.ts';
import { isInMailFolder } from '../storage/mailFolder.ts';

const CONTENT_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.svg': 'image/svg+xml',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.ico': 'image/x-icon',
  '.pdf': 'application/pdf',
  '.md': 'text/markdown; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.mp4': 'video/mp4',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
};

/** Keeps scripts in a stored SVG or HTML page from running in the application's origin. */
const SANDBOX = { 'Content-Security-Policy': 'sandbox' };

export function setupUploadRoute(app: Express): void {
  app.post('/api/upload', upload.single('file'), (req, res) => {
    const { file } = req;
    if (!file) throw new Refusal(400, 'No file uploaded');
    res.json({
      success: true,
      path: file.path,
      url: `/api/uploads/${file.filename}`,
      filename: file.filename,
      isImage: file.mimetype.startsWith('image/'),
    });
  });
}

export function setupStoredUploads(app: Express): void {
  app.use('/api/uploads', (_req, res, next) => {
    res.set(SANDBOX);
    next();
  });
  app.use('/api/uploads', express.static(UPLOADS_DIR, { index: false, redirect: false }));
}

export function setupLocalFileRoutes(app: Express): void {
  app.use(['/api/open-file', '/api/open-file-location'], tellFailuresAs('message'));

  app.post('/api/open-file', async (req, res) => {
    await openWithSystem(existingPath(req.body.path));
    res.json({ success: true });
  });

  app.get('/api/file-content', (req, res, next) => {
    const { path } = req.query;
    if (typeof path !== 'string' || !path) throw new Refusal(400, 'Missing path');
    const absolute = resolve(path);
    const isInside = absolute === DATA_DIR || absolute.startsWith(DATA_DIR + sep);
    if (!isInside || isInMailFolder(absolute)) throw new Refusal(403, 'Access denied');
    if (!isFile(absolute)) throw new Refusal(404, 'File not found');
    const type = CONTENT_TYPES[extname(absolute).toLowerCase()] ?? 'application/octet-stream';
    const headers = { ...SANDBOX, 'Content-Type': type };
    res.sendFile(absolute, { dotfiles: 'allow', headers }, error => {
      if (error && !res.headersSent) next(error);
    });
  });

  app.post('/api/open-file-location', async (req, res) => {
    await openWithSystem(dirname(existingPath(req.body.path)));
    res.json({ success: true });
  });
}

/** The absolute form of a path that exists. */
function existingPath(path: unknown): string {
  if (typeof path !== 'string' || !path) throw new Refusal(400, 'Missing path');
  const absolute = resolve(path);
  if (absolute.includes('..') || isInMailFolder(absolute)) throw new Refusal(403, 'Access denied');
  if (!existsSync(absolute)) throw new Refusal(404, 'File not found');
  return absolute;
}

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
