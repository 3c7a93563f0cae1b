import { existsSync, statSync } from 'node:fs';
import { dirname, extname, resolve, sep } from 'node:path';
import express, { type Express, type Response } from 'express';
import { DATA_DIR } from '../config.ts';
import { UPLOADS_DIR, upload } from '../middleware/upload.ts';
import { openWithSystem } from '../shared/openWithSystem.ts';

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
    if (!file) {
      refuse(res, 400, 'No file uploaded');
      return;
    }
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
  app.post('/api/open-file', async (req, res) => {
    const path = existingPath(req.body?.path, res);
    if (path) await open(path, res);
  });

  app.get('/api/file-content', (req, res, next) => {
    const { path } = req.query;
    if (typeof path !== 'string' || !path) return refuse(res, 400, 'Missing path');
    const absolute = resolve(path);
    if (absolute !== DATA_DIR && !absolute.startsWith(DATA_DIR + sep))
      return refuse(res, 403, 'Access denied');
    if (!isFile(absolute)) return refuse(res, 404, 'File not found');
    const type = CONTENT_TYPES[extname(absolute).toLowerCase()] ?? 'application/octet-stream';
    const headers = { ...SANDBOX, 'Content-Type': type };
    res.sendFile(absolute, { dotfiles: 'allow', headers }, error => {
      if (error && !res.headersSent) next(error);
    });
  });

  app.post('/api/open-file-location', async (req, res) => {
    const path = existingPath(req.body?.path, res);
    if (path) await open(dirname(path), res);
  });
}

/** The absolute form of a path that exists; otherwise the request is answered and null returned. */
function existingPath(path: unknown, res: Response): string | null {
  if (typeof path !== 'string' || !path) refuse(res, 400, 'Missing path');
  else if (resolve(path).includes('..')) refuse(res, 403, 'Access denied');
  else if (!existsSync(resolve(path))) refuse(res, 404, 'File not found');
  else return resolve(path);
  return null;
}

async function open(path: string, res: Response): Promise<void> {
  try {
    await openWithSystem(path);
    res.json({ success: true });
  } catch (error) {
    refuse(res, 500, (error as Error).message);
  }
}

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

function refuse(res: Response, status: number, message: string): void {
  res.status(status).json({ success: false, message });
}
