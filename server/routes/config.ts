import type { Express } from 'express';
import { isAdapterEnabled } from '../adapter/index.ts';
import { loadConfig, saveConfig } from '../config.ts';
import { t } from '../i18n/index.ts';
import {
  maskedAdapters,
  resetCredentials,
  saveAdapters,
  testAdapter,
} from '../services/adapters/settings.ts';
import { catalogModels } from '../services/llm/catalogModels.ts';
import { getModelCatalog } from '../services/llm/modelCatalog.ts';
import type { CatalogAnswer } from '../shared/records/models.ts';
import { validateAdapterConfig } from '../validation.ts';

const LOCALES = ['system', 'zh-CN', 'en-US'];

export function setupConfigRoutes(app: Express): void {
  app.get('/api/config', (_req, res) => {
    const config = loadConfig();
    res.json({ ...config, adapters: maskedAdapters(config.adapters) });
  });

  app.get('/api/llm-registry', async (_req, res) => {
    try {
      const { registry, presets, sources, updatedAt } = await getModelCatalog();
      const answer: CatalogAnswer = {
        models: catalogModels(registry),
        presets,
        catalog: { sources, updatedAt },
      };
      res.json(answer);
    } catch (error) {
      res.status(500).json({ error: (error as Error).message });
    }
  });

  app.get('/api/config/adapters', (_req, res) => {
    res.json({ adapters: maskedAdapters(loadConfig().adapters) });
  });

  app.post('/api/config/adapters', async (req, res) => {
    const adapters = req.body.adapters ?? [];
    const checks = Array.isArray(adapters)
      ? adapters.map(validateAdapterConfig)
      : [{ valid: false, errors: [] }];
    const refused = checks.find(({ valid }) => !valid);
    if (refused) {
      res
        .status(400)
        .json({ success: false, error: 'Invalid adapter configuration', details: refused.errors });
      return;
    }
    await saveAdapters(adapters);
    res.json({ success: true });
  });

  app.post('/api/adapter/test', async (req, res) => {
    const { type } = req.body;
    if (!isAdapterEnabled(type)) {
      res.status(400).json({ success: false, message: `Adapter type is disabled: ${type}` });
      return;
    }
    res.json(await testAdapter(type));
  });

  app.post('/api/adapter/reset-credentials', async (req, res) => {
    try {
      await resetCredentials(req.body.type);
      res.json({ success: true, message: t('api.config.credentialsReset') });
    } catch (error) {
      const message = t('api.config.resetFailed', { msg: (error as Error).message });
      res.status(500).json({ success: false, message });
    }
  });

  app.post('/api/config/locale', (req, res) => {
    const { locale } = req.body;
    if (!LOCALES.includes(locale)) {
      res.status(400).json({ success: false, message: 'invalid locale' });
      return;
    }
    // The backend's own texts follow at its next start, or when the shell says so.
    saveConfig({ ...loadConfig(), locale });
    res.json({ success: true, locale });
  });

  // The page's own storage is lost when its address changes with the port.
  app.post('/api/config/setup-never-show', (req, res) => {
    const setupNeverShow = req.body.neverShow !== false;
    saveConfig({ ...loadConfig(), setupNeverShow });
    res.json({ success: true, setupNeverShow });
  });

  app.get('/api/config/setup-never-show', (_req, res) => {
    res.json({ setupNeverShow: Boolean(loadConfig().setupNeverShow) });
  });
}
