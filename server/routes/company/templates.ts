import type { Express, Response } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import {
  gallery,
  importDocument,
  importLibraryTemplate,
  publishDocument,
  type RelayAnswer,
} from '../../services/company/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import { expectShapes } from '../input.ts';

/** The gallery of the user's company, whose answers are passed on as they are. */
export function setupTemplateRoutes(app: Express): void {
  app.use('/api/templates', tellFailuresAs('message'));

  app.get('/api/templates', async (req, res) => {
    const { type } = req.query;
    passOn(res, await gallery.list(typeof type === 'string' ? type : undefined));
  });
  // Before the path in which this would be an id.
  app.get('/api/templates/import-summary', async (_req, res) => {
    passOn(res, await gallery.importSummary());
  });
  app.get('/api/templates/:id', async (req, res) => {
    passOn(res, await gallery.read(req.params.id));
  });
  app.get('/api/templates/:id/import-status', async (req, res) => {
    passOn(res, await gallery.importStatus(req.params.id));
  });
  app.post('/api/templates/:id/import-log', async (req, res) => {
    passOn(res, await gallery.logImport(req.params.id, req.body));
  });

  const tellingErrors = tellFailuresAs('error');
  app.post('/api/templates/publish', tellingErrors, async (req, res) => {
    const { docId } = expectShapes(req.body, { docId: 'text' });
    if (!docId) throw new Refusal(400, 'docId required');
    passOn(res, await publishDocument(docId).catch(tellAsFault));
  });
  app.post<{ id: string }>('/api/templates/:id/import', tellingErrors, async (req, res) => {
    const answer = await importDocument(req.params.id).catch(tellAsFault);
    if ('refused' in answer) passOn(res, answer.refused);
    else res.json({ success: true, ...answer });
  });
  app.post<{ id: string }>('/api/templates/:id/import-library', tellingErrors, async (req, res) => {
    const { conflict } = expectShapes(req.body, { conflict: 'text' });
    res.json({ success: true, ...(await importLibraryTemplate(req.params.id, { conflict })) });
  });
}

function passOn(res: Response, { status, body }: RelayAnswer): void {
  res.status(status).json(body);
}

/** Here the page shows what happened in our own words; for each 502 it has one sentence. */
function tellAsFault(error: unknown): never {
  if (!(error instanceof Refusal) || error.status !== 502) throw error;
  throw new Refusal(500, error.message, { code: error.code, cause: error });
}
