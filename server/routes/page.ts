import { existsSync } from 'node:fs';
import { join } from 'node:path';
import express, { type Express } from 'express';
import { APP_DIR, OFFLINE_HELP_FILE } from '../config.ts';

/** The help that the desktop shell opens as a file. */
export function setupOfflineHelp(app: Express): void {
  app.get('/help-offline.html', (_req, res) => {
    res.sendFile(OFFLINE_HELP_FILE, { dotfiles: 'allow', headers: { 'Cache-Control': 'no-cache' } });
  });
}

/** Serves the built page, and its start page for every address that only the page itself knows. */
export function setupPage(app: Express): void {
  const dist = findDistPath();
  if (!dist) return;
  app.use(
    express.static(dist, {
      setHeaders: (res, path) => {
        // Names of built assets carry a hash of their content.
        const hashed = path.startsWith(join(dist, 'assets'));
        res.setHeader('Cache-Control', hashed ? 'public, max-age=31536000, immutable' : 'no-cache');
      },
    }),
  );
  app.get('/*path', (_req, res) => {
    res.sendFile('index.html', { root: dist, cacheControl: false, headers: { 'Cache-Control': 'no-cache' } });
  });
}

function findDistPath(): string | undefined {
  return [join(APP_DIR, 'dist'), join(APP_DIR, 'client', 'dist')].find(existsSync);
}
