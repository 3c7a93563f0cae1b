/*
 * Registers the routes by which an app is opened, its container is read and saved, and its
 * programs are started, stopped, logged and verified. Handlers reduce the request to plain
 * arguments, mostly resolve the id with publishedApp, and leave the work to the apps service.
 * Programs that a route starts on the user's behalf go through programs.allowStart first. A start
 * that ends in an error is answered with 500, and the runtime status still stands in the body.
 */
import type { Express, Response } from 'express';
import { updated } from '../../events/apps.ts';
import * as apps from '../../services/apps/index.ts';
import type { ProgramStatus } from '../../shared/records/appPrograms.ts';
import { telling } from './telling.ts';

const { programs, publishedApp } = apps;

/** What the author of an app works with: its content, its programs and their proof, and how it is opened. */
export function setupAppContainerRoutes(app: Express): void {
  app.post('/api/apps/:id/open', async (req, res) => {
    const left = new AbortController();
    // A close also follows a normal answer, but openApp has settled by then. If the client leaves
    // earlier, the signal reaches openApp while it still works.
    res.on('close', () => left.abort());
    res.json({ result: await apps.openApp(publishedApp(req.params.id), left.signal) });
  });
  app.post('/api/apps/:id/open/ready', (req, res) => {
    apps.reportOpened(req.params.id, req.body);
    res.json({ ok: true });
  });

  app.get('/api/apps/meta/runtime-platform', (_req, res) => {
    res.json({ success: true, platform: apps.currentPlatform() });
  });
  app.get('/api/apps/:id/container', async (req, res) => {
    res.json({ success: true, ...(await apps.readContainer(publishedApp(req.params.id).id)) });
  });
  app.put('/api/apps/:id/container', async (req, res) => {
    const authoringRevision = await apps.saveContainer(req.params.id, req.body);
    // Announced after the save has resolved, so a save that fails announces nothing.
    updated(req.params.id);
    res.json({ success: true, authoringRevision });
  });

  app.get('/api/apps/:id/runtime', async (req, res) => {
    const job = publishedApp(req.params.id);
    res.json({ success: true, runtime: programs.status(job), verification: await apps.latest(job.id) });
  });
  app.post('/api/apps/:id/runtime/ensure', async (req, res) => {
    const clientId = clientOf(req.body);
    const app = publishedApp(req.params.id);
    // A page asks for them as soon as it is opened; the user does so with a button.
    if (clientId && req.body.isAsked !== true && programs.awaitsUser(app)) {
      // Answers before allowStart is reached, so opening a page doesn't count as the user's
      // consent.
      return answerStart(res, programs.status(app));
    }
    // An empty clientId counts as none here and asks for a hold.
    const wish = clientId ? { clientId } : { hold: true };
    answerStart(res, await programs.ensureRunning(programs.allowStart(app), wish));
  });
  app.post('/api/apps/:id/runtime/release', async (req, res) => {
    // A long id is cut to 100 characters as in ensure, so both name the same page. A missing one
    // becomes ''.
    const clientId = clientOf({ clientId: String(req.body.clientId ?? '') });
    res.json({ success: true, runtime: await programs.release(publishedApp(req.params.id), clientId) });
  });
  app.post('/api/apps/:id/runtime/stop', async (req, res) => {
    res.json({ success: true, runtime: await programs.stop(publishedApp(req.params.id)) });
  });
  app.post('/api/apps/:id/runtime/restart', async (req, res) => {
    answerStart(
      res,
      await programs.restart(programs.allowStart(publishedApp(req.params.id)), { hold: true }),
    );
  });
  app.get('/api/apps/:id/runtime/logs', async (req, res) => {
    const { id } = publishedApp(req.params.id);
    const { componentId, runId, attempt, stream, after, limit, tail, attempts } = req.query;
    const text = (value: unknown) => (value ? String(value) : undefined);
    // '200' gives 200 and '0' gives 0, since the text '0' is truthy; '' and 'abc' give undefined.
    const number = (value: unknown) => (value && Number.isFinite(Number(value)) ? Number(value) : undefined);
    const page = await programs.queryLogs(id, {
      componentId: text(componentId),
      runId: text(runId),
      attempt: number(attempt),
      stream: text(stream),
      after: number(after),
      limit: number(limit),
      tail: tail !== 'false',
    });
    // Spreading false adds nothing, so the answer has attempts just when the query says 'true'.
    const known = attempts === 'true' && { attempts: await programs.logAttempts(id, text(componentId)) };
    res.json({ success: true, ...page, ...known });
  });
  app.post('/api/apps/:id/verify', async (req, res) => {
    const { mode, uiEvidence, uiRevision } = req.body;
    const wish = {
      mode: mode === 'local' ? ('local' as const) : ('full' as const),
      uiEvidence,
      uiRevision,
      hold: true,
    };
    // Runs outside telling, which therefore doesn't handle what these two calls throw.
    const job = programs.allowStart(publishedApp(req.params.id));
    const verify = () => apps.verify(job, wish);
    const failure = { status: 400, always: true };
    res.json({ success: true, verification: await telling('[Apps] Verification failed', failure, verify) });
  });
}

/** Which page needs the programs; without one they run until they are stopped. */
const clientOf = ({ clientId }: { clientId?: unknown }): string | undefined =>
  typeof clientId === 'string' ? clientId.slice(0, 100) : undefined;

function answerStart(res: Response, runtime: ProgramStatus): void {
  // Programs that are stopped or await the user are no failure and answer 200.
  const hasFailed = runtime.status === 'error';
  res.status(hasFailed ? 500 : 200).json({ success: !hasFailed, runtime });
}
