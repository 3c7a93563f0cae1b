/*
 * Connects the requests of app pages, raw uploads and actions in an open page with the bridge
 * service. Most handlers turn the id into an app through askingApp and pass it to one bridge
 * method, together with what the request brings. An action in a page takes two requests: the first
 * stays open until actOnPage settles, and the second delivers the outcome through
 * reportPageAction, which gets the body alone.
 */
import type { Express } from 'express';
import { apiKeyAuth } from '../../middleware/auth.ts';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { bridge } from '../../services/apps/index.ts';
import { sendStoredFile } from '../files/storedFile.ts';

const { askingApp } = bridge;

/** What the pages of apps ask of the workbench; its own page, which shows them, asks for them. */
export function setupAppBridgeRoutes(app: Express): void {
  app.use('/api/apps/:id/bridge', tellFailuresAs('coded-error'));

  app.get('/api/apps/:id/bridge/ui-schema', async (req, res) => {
    res.json(await bridge.readPageDocument(askingApp(req.params.id)));
  });
  app.post('/api/apps/:id/bridge/chat', async (req, res) => {
    res.json({ taskId: await bridge.startChat(askingApp(req.params.id), req.body) });
  });
  app.get('/api/apps/:id/bridge/chat/:taskId', (req, res) => {
    res.json(bridge.readChat(askingApp(req.params.id), req.params.taskId));
  });
  app.post('/api/apps/:id/bridge/run-workflow', async (req, res) => {
    res.json({ runId: await bridge.runWorkflow(askingApp(req.params.id), req.body) });
  });
  app.get('/api/apps/:id/bridge/workflow-status', (req, res) => {
    res.json(bridge.workflowStatus(askingApp(req.params.id), req.query.workflow));
  });

  app.post('/api/apps/:id/bridge/fs', async (req, res) => {
    res.json(await bridge.useFiles(askingApp(req.params.id), req.body));
  });
  app.get('/api/apps/:id/bridge/fs-file', async (req, res, next) => {
    const file = await bridge.findShownFile(askingApp(req.params.id), req.query.path);
    // The page of the app has no origin.
    res.set('Cross-Origin-Resource-Policy', 'cross-origin');
    // Headers can't be changed once sending has begun, so the one above has to be set first.
    sendStoredFile(res, next, file);
  });
  app.post('/api/apps/:id/bridge/storage', async (req, res) => {
    res.json(await bridge.useStorage(askingApp(req.params.id), req.body));
  });
  app.post('/api/apps/:id/bridge/knowledge', async (req, res) => {
    res.json({ results: await bridge.queryKnowledge(askingApp(req.params.id), req.body) });
  });
  app.post('/api/apps/:id/bridge/runtime', async (req, res) => {
    res.json(await bridge.askOwnService(askingApp(req.params.id), req.body));
  });
}

/** Before anything reads the body: what is uploaded may itself be JSON. */
export function setupAppUploadRoute(app: Express): void {
  const path = '/api/apps/:id/bridge/fs-write';
  // apiKeyAuth stands first, so a request that it stops neither reaches the handler nor stores
  // anything.
  app.use(path, apiKeyAuth, tellFailuresAs('coded-error'));
  app.post(path, async (req, res) => {
    // This is the length the client declares, not a measured one; without the header it is 0. The
    // size in the answer comes from storeUpload instead.
    const bytes = Number(req.headers['content-length'] ?? 0);
    // The request itself is passed on as the stream to store.
    const size = await bridge.storeUpload(askingApp(req.params.id), req.query.path, req, bytes);
    res.json({ ok: true, size });
  });
}

/** What agents do in the open page of an app; whoever shows the page answers. */
export function setupAppPageActionRoutes(app: Express): void {
  // The two paths are named singly, so /browser/permissions keeps its own way of reporting
  // failures.
  app.use(['/api/apps/:id/browser/request', '/api/apps/:id/browser/respond'], tellFailuresAs('coded-error'));

  app.post('/api/apps/:id/browser/request', async (req, res) => {
    const left = new AbortController();
    // The response also closes after a normal answer, when aborting no longer matters because
    // actOnPage has settled. If the caller leaves earlier, the signal ends the waiting.
    res.on('close', () => left.abort());
    res.json({ result: await bridge.actOnPage(askingApp(req.params.id), req.body.payload, left.signal) });
  });
  app.post('/api/apps/:id/browser/respond', (req, res) => {
    bridge.reportPageAction(req.body);
    res.json({ ok: true });
  });
}
