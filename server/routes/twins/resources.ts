/*
 * Serves the knowledge entries and shared files of a team twin. Knowledge can be published,
 * revised and withdrawn; files are published from a path on this computer, withdrawn, or opened.
 * The handlers check or pick members of the body, call the twins service and add success: true to
 * its result. Opening a file is the exception: the service names a stored file, and sendStoredFile
 * sends that instead of JSON.
 */
import { randomUUID } from 'node:crypto';
import type { Express } from 'express';
import * as twins from '../../services/twins/index.ts';
import { sendStoredFile } from '../files/storedFile.ts';
import { expectShapes } from '../input.ts';
import { failingWith } from './failures.ts';

const writable = failingWith(400, { isCoded: true });

interface OfKnowledge {
  id: string;
  key: string;
}
interface OfArtifact {
  id: string;
  artifactId: string;
}

/** What a team knows, and the files that it shares. */
export function setupResourceRoutes(app: Express): void {
  app.get(
    '/api/team-twins/:id/resources',
    failingWith(404)<{ id: string }>((req, res) => {
      res.json({ success: true, ...twins.listResources(req.params.id) });
    }),
  );

  app.post(
    '/api/team-twins/:id/knowledge',
    writable<{ id: string }>(async (req, res) => {
      const { key, title, content } = req.body;
      // Without a key, or with an empty one, the entry gets a random key; a given key is passed on
      // as text.
      const sent = await twins.publishKnowledge(req.params.id, String(key || randomUUID()), {
        title,
        content,
      });
      res.json({ success: true, ...sent });
    }),
  );
  app.put(
    '/api/team-twins/:id/knowledge/:key',
    writable<OfKnowledge>(async (req, res) => {
      const { title, content } = req.body;
      const sent = await twins.reviseKnowledge(req.params.id, req.params.key, { title, content });
      res.json({ success: true, ...sent });
    }),
  );
  app.delete(
    '/api/team-twins/:id/knowledge/:key',
    writable<OfKnowledge>(async (req, res) => {
      // A reason may be left out and then goes on as an empty string.
      const { reason } = expectShapes(req.body, { reason: 'text' });
      const sent = await twins.withdrawKnowledge(req.params.id, req.params.key, reason ?? '');
      res.json({ success: true, ...sent });
    }),
  );

  app.post(
    '/api/team-twins/:id/artifacts',
    writable<{ id: string }>(async (req, res) => {
      // As const keeps 'text' a literal type, which a plain object would widen to string.
      const shapes = { filePath: 'text', artifactId: 'text', name: 'text', mimeType: 'text' } as const;
      // The path says which file to take; the remaining members describe it and travel separately.
      const { filePath, ...described } = expectShapes(req.body, shapes);
      res.json({ success: true, ...(await twins.publishArtifact(req.params.id, filePath, described)) });
    }),
  );
  app.delete(
    '/api/team-twins/:id/artifacts/:artifactId',
    writable<OfArtifact>(async (req, res) => {
      const { reason } = expectShapes(req.body, { reason: 'text' });
      const { id, artifactId } = req.params;
      res.json({ success: true, ...(await twins.withdrawArtifact(id, artifactId, reason ?? '')) });
    }),
  );
  app.get(
    '/api/team-twins/:id/artifacts/:artifactId/content',
    failingWith(404, { isCoded: true })<OfArtifact>(async ({ params, query }, res, next) => {
      const { filePath, artifact } = await twins.downloadArtifact(params.id, params.artifactId);
      // This sets the Content-Disposition header with the artifact's name, so it has to come
      // before the file is sent. Only download=1 asks for it.
      if (query.download === '1') res.attachment(artifact.name);
      sendStoredFile(res, next, filePath);
    }),
  );
}
