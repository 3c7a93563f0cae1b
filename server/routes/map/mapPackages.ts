import type { Express } from 'express';
import * as map from '../../services/map/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import { TwinProtocolError } from '../../shared/twinProtocol/index.ts';

/** Businesses that leave the workbench, and those that come. */
export function setupMapPackageRoutes(app: Express): void {
  app.get('/api/map/businesses/:id/shell', (req, res) => {
    const { version } = req.query;
    const { release, dependencies } = refusing(() => map.buildLocalShell(req.params.id, { version }));
    const { permissions, verification } = release.definition;
    res.json({
      success: true,
      release,
      dependencies,
      permissions,
      verification,
      includesProductionFacts: false,
    });
  });
}

/** What the rules of shared businesses don't allow is no fault of the backend. */
function refusing<Result>(work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    if (!(error instanceof TwinProtocolError)) throw error;
    throw new Refusal(400, error.message, { code: error.code, cause: error });
  }
}
