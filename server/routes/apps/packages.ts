/*
 * Connects the HTTP routes for exporting and importing apps with the `packages` service. An import
 * takes two requests: the first hands over a file and returns what was prepared, the second sends
 * back its `tmpDir` with the user's choices.
 */
import type { Express } from 'express';
import { t } from '../../i18n/index.ts';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { passingUpload } from '../../middleware/upload.ts';
import { packages } from '../../services/apps/index.ts';
import { Refusal } from '../../shared/refusal.ts';
import { sendArchive } from '../files/sendArchive.ts';
import { expectShapes } from '../input.ts';
import { telling } from './telling.ts';

const MAX_PACKAGE_BYTES = 1024 ** 3;
/**
 * Not laid over every failure: exporting an unknown app still answers 404.
 */
const EXPORT = { status: 500, always: false };
const IMPORT = { status: 400, always: true };

/** Apps that leave the workbench, and those that come. Before the routes in which these paths would be ids. */
export function setupAppPackageRoutes(app: Express): void {
  // `app.use` matches prefixes, so these also cover `/export/scan`, `/import/confirm` and
  // `/remote/:id/import`. It has to run before the routes.
  const paths = ['/api/apps/:id/export', '/api/apps/import', '/api/apps/remote'];
  app.use(paths, tellFailuresAs('error'));

  app.get('/api/apps/:id/export/scan', async (req, res) => {
    res.json({ success: true, ...(await packages.scanApp(req.params.id)) });
  });
  app.post('/api/apps/:id/export', async (req, res) => {
    const pack = () => packages.exportApp(req.params.id, req.body);
    const { archive, name } = await telling('[AppPackage] Export failed', EXPORT, pack);
    // Encoding keeps quotes, line breaks and non-ASCII characters out of the header: `a "b"`
    // becomes `a%20%22b%22`.
    await sendArchive(res, archive, `attachment; filename="${encodeURIComponent(name)}"`);
  });

  app.post('/api/apps/import', passingUpload.package('file', MAX_PACKAGE_BYTES), async (req, res) => {
    const { file } = req;
    if (!file) throw new Refusal(400, t('api.appsPackage.noFile'));
    const prepared = await telling('[AppPackage] Import parse failed', IMPORT, () =>
      packages.prepareImport(file.path),
    );
    res.json({ success: true, ...prepared });
  });
  app.post('/api/apps/import/confirm', async (req, res) => {
    // Shapes are checked before the service sees them; absent choices become an empty object.
    const { tmpDir, choices } = expectShapes(req.body, { tmpDir: 'text', choices: 'object' });
    const confirm = () => packages.confirmImport(tmpDir, choices ?? {});
    res.json({ success: true, ...(await telling('[AppPackage] Import confirm failed', IMPORT, confirm)) });
  });

  app.get('/api/apps/remote', async (_req, res) => {
    res.json({ success: true, packages: await packages.listRemoteApps() });
  });
  app.post('/api/apps/remote/:id/import', async (req, res) => {
    res.json({ success: true, ...(await packages.prepareRemoteApp(req.params.id)) });
  });
}
