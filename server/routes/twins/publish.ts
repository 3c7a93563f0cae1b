import type { Express } from 'express';
import { buildLocalShell } from '../../services/map/index.ts';
import { publishLocal } from '../../services/twins/index.ts';
import { failingWith } from './failures.ts';

/** Shares one of the user's businesses with the company, as a new one or as the next release of a shared one. */
export function setupPublishRoute(app: Express): void {
  app.post(
    '/api/map/businesses/:id/publish',
    failingWith(400, { isCoded: true, passesOn: true })<{ id: string }>(async (req, res) => {
      const published = await publishLocal(req.params.id, req.body, buildLocalShell);
      res.status(req.body.twinId ? 200 : 201).json({ success: true, ...published });
    }),
  );
}
