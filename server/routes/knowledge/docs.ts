import type { Express } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { passingUpload } from '../../middleware/upload.ts';
import {
  addAsset,
  createDoc,
  createFolder,
  deleteDoc,
  deleteFolder,
  findAsset,
  getDoc,
  getDocs,
  getDocTree,
  listDocs,
  moveFolder,
  updateDoc,
} from '../../services/knowledge/index.ts';
import { assetType } from '../../shared/rules/files/assetTypes.ts';
import { sendStoredFile } from '../files/storedFile.ts';
import { expectShapes } from '../input.ts';

/** The documents that the user shares with the agents, in folders. */
export function setupDocsRoutes(app: Express): void {
  app.use('/api/docs', tellFailuresAs('only-error'));

  // Before the paths in which these names would be ids.
  app.get('/api/docs/tree', async (_req, res) => {
    res.json(await getDocTree());
  });
  app.post('/api/docs/folders', (req, res) => {
    res.json({ success: true, path: createFolder(req.body.path) });
  });
  app.patch('/api/docs/folders', (req, res) => {
    res.json({ success: true, path: moveFolder(req.body) });
  });
  app.delete('/api/docs/folders', (req, res) => {
    deleteFolder(req.body.path ?? req.query.path);
    res.json({ success: true });
  });

  // With `ids`, those alone and with their texts.
  app.get('/api/docs', async (req, res) => {
    const { ids } = req.query;
    res.json({ docs: typeof ids === 'string' ? getDocs(ids.split(',')) : await listDocs() });
  });
  app.post('/api/docs', (req, res) => {
    const { title, content, folder } = expectShapes(req.body, {
      title: 'text',
      content: 'text',
      folder: 'text',
    });
    res.json({ success: true, ...createDoc({ title, content, folder }) });
  });
  app.get('/api/docs/:id', (req, res) => {
    const { window } = req.query;
    res.json(getDoc(req.params.id, typeof window === 'string' ? window : undefined));
  });
  app.patch('/api/docs/:id', (req, res) => {
    const { content, folder, replaces, window, save } = expectShapes(req.body, {
      content: 'text',
      folder: 'text',
      replaces: 'text',
      window: 'text',
      save: 'number',
    });
    const change = { content, folder, replaces, window, save };
    res.json({ success: true, folder: updateDoc(req.params.id, change) });
  });
  app.delete('/api/docs/:id', (req, res) => {
    deleteDoc(req.params.id);
    res.json({ success: true });
  });

  app.post('/api/docs/:id/assets', passingUpload.single('file'), (req, res) => {
    const { id } = req.params as { id: string };
    const filename = addAsset(id, req.file);
    res.json({ success: true, filename, url: `/api/docs/${id}/assets/${encodeURIComponent(filename)}` });
  });
  app.get('/api/docs/:id/assets/:filename', (req, res, next) => {
    const { id, filename } = req.params;
    sendStoredFile(res, next, findAsset(id, filename), assetType(filename));
  });
}
