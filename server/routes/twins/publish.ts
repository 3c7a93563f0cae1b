/*
 * Publishes a business of this device to the company, and sends the release of a shared one as a
 * map package. Both routes pass the id and parts of the body to the services.
 */
import type { Express } from 'express';
import { buildLocalShell, packRelease } from '../../services/map/index.ts';
import { publishLocal, sharedRelease } from '../../services/twins/index.ts';
import { sendMapPackage } from '../map/sendMapPackage.ts';
import { failingWith } from './failures.ts';

/** Businesses that go to the company, and shared ones that somebody takes along as a file. */
export function setupPublishRoutes(app: Express): void {
  app.post(
    '/api/map/businesses/:id/publish',
    failingWith(400, { isCoded: true, passesOn: true })<{ id: string }>(async (req, res) => {
      const published = await publishLocal(req.params.id, req.body, buildLocalShell);
      // A body with a twinId adds a release to that twin, hence 200; without one a twin is
      // created, hence 201.
      res.status(req.body.twinId ? 200 : 201).json({ success: true, ...published });
    }),
  );
  app.post(
    '/api/team-twins/:id/export',
    failingWith(400, { isCoded: true })<{ id: string }>(async (req, res) => {
      await sendMapPackage(res, await packRelease(sharedRelease(req.params.id), req.body.examples));
    }),
  );
}
