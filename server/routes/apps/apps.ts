/*
 * Connects the HTTP routes under /api/apps with the apps service: managing apps, their workflows
 * and permissions, and starting and reading runs. The handlers keep no state of their own; they
 * take ids and bodies from the request, await or call one service operation and wrap its result in
 * JSON. Some resolve the id through publishedApp first, while the others hand the plain id to the
 * service.
 */
import type { Express } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import * as apps from '../../services/apps/index.ts';
import { expectShapes } from '../input.ts';

/** Mini apps as a whole: what there is, what they may do, and how they run. */
export function setupAppsRoutes(app: Express): void {
  // Registered ahead of the routes, since Express runs handlers in order. The handlers catch
  // nothing themselves: when a service call fails, their res.json line is not reached.
  app.use('/api/apps', tellFailuresAs('error'));

  app.get('/api/apps', async (_req, res) => {
    res.json({ apps: await apps.listApps() });
  });
  app.post('/api/apps', async (req, res) => {
    // selfGrant stands after the spread, so a body with selfGrant: false still arrives as true.
    const { id, authoringRevision } = await apps.createContainer({ ...req.body, selfGrant: true });
    res.json({ success: true, id, authoringRevision });
  });
  app.get('/api/apps/:id', async (req, res) => {
    const record = await apps.appPayload(apps.publishedApp(req.params.id), { contentRevision: true });
    res.json({ success: true, app: record });
  });
  app.delete('/api/apps/:id', async (req, res) => {
    await apps.deleteApp(req.params.id);
    res.json({ success: true });
  });
  app.put('/api/apps/:id/publish', async (req, res) => {
    // Only a literal false unpublishes. A body without the field, or with null in it, publishes.
    const published = req.body.published !== false;
    if (published) await apps.publish(req.params.id, req.body);
    else await apps.unpublish(req.params.id);
    res.json({ success: true, published });
  });
  app.put('/api/apps/:id/schedule', async (req, res) => {
    // Judged by truthiness: without the field the app is set to not paused.
    const paused = Boolean(req.body.paused);
    await apps.pauseApp(req.params.id, paused);
    res.json({ success: true, paused });
  });

  app.get('/api/apps/:id/workflows', async (req, res) => {
    res.json({ success: true, ...(await apps.listWorkflows(req.params.id)) });
  });
  app.post('/api/apps/:id/workflows', async (req, res) => {
    res.json({ success: true, ...(await apps.addWorkflow(req.params.id, req.body)) });
  });
  app.delete('/api/apps/:id/workflows/:alias', async (req, res) => {
    const { id, alias } = req.params;
    // The revision travels in the body, so a client has to send one with this DELETE as well.
    const authoringRevision = await apps.removeWorkflow(id, alias, req.body.expectedRevision);
    res.json({ success: true, authoringRevision });
  });
  app.post('/api/apps/:id/workflows/:alias/sync', async (req, res) => {
    const { id, alias } = req.params;
    const authoringRevision = await apps.renewWorkflow(id, alias, req.body.expectedRevision);
    res.json({ success: true, authoringRevision });
  });

  app.put('/api/apps/:id/permissions', async (req, res) => {
    const { granted } = await apps.allow(req.params.id, req.body.grant);
    res.json({ success: true, granted });
  });
  app.get('/api/apps/:id/browser/permissions', (req, res) => {
    res.json({ success: true, ...apps.webPermissions(apps.publishedApp(req.params.id)) });
  });
  app.put('/api/apps/:id/browser/permissions', async (req, res) => {
    const { permission, mode } = req.body;
    res.json({ success: true, ...(await apps.setWebPermission(req.params.id, permission, mode)) });
  });

  app.post('/api/apps/:id/run', async (req, res) => {
    // inputs has no shape here and is handed on as expectShapes returns it.
    const shapes = { workflow: 'text', nodeId: 'text', returnToAgentId: 'text' } as const;
    const { inputs, workflow, nodeId, returnToAgentId } = expectShapes(req.body, shapes);
    // A null nodeId or returnToAgentId becomes undefined, but an empty string stays as it is.
    const wish = {
      inputs,
      workflow,
      nodeId: nodeId ?? undefined,
      returnToAgentId: returnToAgentId ?? undefined,
    };
    res.json({ success: true, runId: await apps.runApp(apps.publishedApp(req.params.id), wish) });
  });
  app.get('/api/apps/:id/runs', (req, res) => {
    res.json({ success: true, runs: apps.listRuns(apps.publishedApp(req.params.id), req.query.workflow) });
  });
  app.get('/api/apps/:id/runs/:runId', (req, res) => {
    const { id, runId } = req.params;
    res.json({ success: true, ...apps.readRun(apps.publishedApp(id), runId, req.query.workflow) });
  });
}
