/*
 * Serves and changes the settings: adapters, model catalog, menu choices, language and the closed
 * guide. Handlers check the body, pass it to a service or `changeConfig`, and throw a `Refusal`
 * for input they don't accept. Both routes that list adapters mask them first, so a page works
 * with masks and sends them back when it saves. Saving resolves those masks again, outside these
 * handlers.
 */
import type { Express } from 'express';
import { broadcast } from '../../events/sse.ts';
import { setLocale, t } from '../../i18n/index.ts';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { isAdapterEnabled } from '../../services/adapters/frameworks/index.ts';
import {
  maskedAdapters,
  resetCredentials,
  saveAdapters,
  testAdapter,
} from '../../services/adapters/settings.ts';
import { catalogModels, getModelCatalog } from '../../services/llm/index.ts';
import { chooseSettings, getMenuFacts } from '../../services/settings/index.ts';
import type { AdapterEntry } from '../../shared/records/config.ts';
import type { CatalogAnswer } from '../../shared/records/models.ts';
import { Refusal } from '../../shared/refusal.ts';
import { LOCALES } from '../../shared/rules/appMenu/index.ts';
import { changeConfig, loadConfig } from '../../storage/settings/index.ts';
import { validateAdapterConfig } from '../../validation.ts';
import { expectShapes } from '../input.ts';

export function setupConfigRoutes(app: Express): void {
  app.get('/api/config', (_req, res) => {
    const config = loadConfig();
    // The masked list must come after the spread, or the stored one with its tokens would
    // overwrite it.
    res.json({ ...config, adapters: maskedAdapters(config.adapters) });
  });

  // What the page's own menu changes, where there is no desktop shell that has one.
  app.patch('/api/config', (req, res) => {
    // The body goes on unchecked, as `chooseSettings` itself refuses unknown names and invalid
    // values, and does so before it stores anything.
    chooseSettings(req.body);
    res.json({ success: true });
  });

  app.get('/api/config/menu', (_req, res) => {
    res.json(getMenuFacts());
  });

  app.get('/api/llm-registry', tellFailuresAs('only-error'), async (_req, res) => {
    const { registry, presets, sources, updatedAt } = await getModelCatalog();
    const answer: CatalogAnswer = {
      models: catalogModels(registry),
      presets,
      catalog: { sources, updatedAt },
    };
    res.json(answer);
  });

  app.get('/api/config/adapters', (_req, res) => {
    res.json({ adapters: maskedAdapters(loadConfig().adapters) });
  });

  app.post('/api/config/adapters', async (req, res) => {
    const { adapters } = expectShapes(req.body, { adapters: 'list' });
    // Every entry is checked before any is saved, but only the errors of the first invalid one are
    // reported.
    const refused = adapters?.map(validateAdapterConfig).find(({ valid }) => !valid);
    if (refused) {
      const details = { details: refused.errors };
      throw new Refusal(400, 'Invalid adapter configuration', { form: 'error', details });
    }
    // A missing list is skipped, while an empty one is truthy and gets saved.
    if (adapters) await saveAdapters(adapters as AdapterEntry[]);
    res.json({ success: true });
  });

  app.post('/api/adapter/test', async (req, res) => {
    const { type } = req.body;
    if (!isAdapterEnabled(type)) throw new Refusal(400, `Adapter type is disabled: ${type}`);
    res.json(await testAdapter(type));
  });

  app.post('/api/adapter/reset-credentials', async (req, res) => {
    // Any failure becomes a 500 with a translated text around the original message.
    await resetCredentials(req.body.type).catch(error => {
      throw new Refusal(500, t('api.config.resetFailed', { msg: error.message }));
    });
    res.json({ success: true, message: t('api.config.credentialsReset') });
  });

  app.post('/api/config/locale', (req, res) => {
    const { locale } = req.body;
    if (!LOCALES.includes(locale)) throw new Refusal(400, 'invalid locale');
    // Storing makes the choice last; `setLocale` switches the running process, so messages change
    // without a restart. The event is empty and merely signals that something changed.
    changeConfig({ locale });
    setLocale(locale);
    broadcast('config_updated', {});
    res.json({ success: true, locale });
  });

  // The page's own storage is lost when its address changes with the port.
  app.post('/api/config/setup-never-show', (req, res) => {
    // Anything but an explicit false closes the guide, even an empty body.
    const setupNeverShow = req.body.neverShow !== false;
    changeConfig({ setupNeverShow });
    res.json({ success: true, setupNeverShow });
  });

  app.get('/api/config/setup-never-show', (_req, res) => {
    res.json({ setupNeverShow: Boolean(loadConfig().setupNeverShow) });
  });
}
