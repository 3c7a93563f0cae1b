/*
 * Registers the HTTP routes through which a business leaves as a shell or a package file and comes
 * in again in two requests. Each handler runs its map service call inside `refusing`, which turns
 * errors about the request or the package into answers with status 400 and lets others pass on.
 * Nothing is remembered here between preparing and confirming an import: the client sends `tmpDir`
 * and its choices along.
 */
import type { Express } from 'express';
import { passingUpload } from '../../middleware/upload.ts';
import * as map from '../../services/map/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import { TwinProtocolError } from '../../shared/twinProtocol/index.ts';
import { expectShapes } from '../input.ts';
import { sendMapPackage } from './sendMapPackage.ts';

/** Businesses that leave the workbench, and those that come. */
export function setupMapPackageRoutes(app: Express): void {
  app.get('/api/map/businesses/:id/shell', async (req, res) => {
    const { version } = req.query;
    const { release, dependencies } = await refusing(() => map.buildLocalShell(req.params.id, { version }));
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
  app.post('/api/map/businesses/:id/export', async (req, res) => {
    await sendMapPackage(res, await refusing(() => map.packBusiness(req.params.id, req.body)));
  });

  app.post('/api/map/import', passingUpload.package('file', map.MAX_PACKAGE_BYTES), async (req, res) => {
    const { file } = req;
    if (!file) throw new Refusal(400, '请选择 .vnxmap 文件');
    res.json({ success: true, ...(await refusing(() => map.prepareImport(file.path))) });
  });
  app.post('/api/map/import/confirm', async (req, res) => {
    const { tmpDir, choices } = expectShapes(req.body, { tmpDir: 'text', choices: 'object' });
    res.json({ success: true, ...(await refusing(() => map.confirmImport(tmpDir, choices ?? {}))) });
  });
}

/** What the rules of shared businesses don't allow, and what is no package, is no fault of the backend. */
async function refusing<Result>(work: () => Result): Promise<Awaited<Result>> {
  try {
    // The await keeps a rejected promise inside this try; a bare return would skip the catch.
    return await work();
  } catch (error) {
    // A Refusal with another code reaches the last throw and keeps its own status.
    const isUnreadable = error instanceof Refusal && error.code === 'ARCHIVE_UNREADABLE';
    if (isUnreadable || error instanceof TwinProtocolError) {
      // The code goes on to the client, while the first error stays attached as the cause.
      throw new Refusal(400, error.message, { code: error.code, cause: error });
    }
    // A structure in which lists hold lists a thousand times over.
    if (error instanceof RangeError) throw new Refusal(400, error.message, { code: 'INVALID_MAP_STRUCTURE' });
    throw error;
  }
}
