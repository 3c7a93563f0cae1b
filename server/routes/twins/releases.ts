/*
 * Lists and publishes the releases of a shared business and previews a change to one of them. Each
 * handler spreads or wraps what the twins service answers, and failures go through failingWith.
 */
import type { Express } from 'express';
import * as twins from '../../services/twins/index.ts';
import { failingWith } from './failures.ts';

/**
 * With passesOn a refusal by the company's server keeps its own status; other failures become 400.
 */
const answering = failingWith(400, { isCoded: true, passesOn: true });

/** The versions that a shared business has had, and what another one would change. */
export function setupReleaseRoutes(app: Express): void {
  app.get(
    '/api/team-twins/:id/releases',
    answering<{ id: string }>(async (req, res) => {
      res.json({ success: true, ...(await twins.listReleases(req.params.id)) });
    }),
  );
  app.post(
    '/api/team-twins/:id/releases',
    answering<{ id: string }>(async (req, res) => {
      const { release, audience } = req.body;
      res.json({ success: true, ...(await twins.publishRelease(req.params.id, release, audience)) });
    }),
  );
  // Only the fallback status differs from the routes above: 409 instead of 400.
  app.get(
    '/api/team-twins/:id/upgrade-preview/:releaseId',
    failingWith(409, { isCoded: true, passesOn: true })<{ id: string; releaseId: string }>(
      async (req, res) => {
        const { id, releaseId } = req.params;
        res.json({ success: true, preview: await twins.previewUpgrade(id, releaseId) });
      },
    ),
  );
}
