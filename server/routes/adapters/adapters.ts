/*
 * Two POST routes that switch adapters on and off by name. The flag is saved before the adapter is
 * touched, so the user's choice is kept even if connecting then fails. Failures are thrown and not
 * answered here.
 */
import type { Express } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import {
  adapterConfigs,
  connectAdapterManual,
  disconnectAdapterManual,
} from '../../services/adapters/wiring.ts';
import { Refusal } from '../../shared/refusal.ts';
import { loadConfig, saveConfig } from '../../storage/settings/index.ts';

export function setupAdapterConnectRoute(app: Express): void {
  app.use('/api/adapter/:name/connect', tellFailuresAs('message'));
  app.post('/api/adapter/:name/connect', async (req, res) => {
    const { name } = req.params;
    const config = loadConfig();
    const entry = config.adapters.find(adapter => adapter.name === name);
    if (!entry) throw new Refusal(404, 'Adapter not found');
    entry.enabled = true;
    saveConfig(config);
    // Puts the entry with its new flag into the shared map before the connect call, which gets
    // only the name.
    adapterConfigs.set(name, entry);
    res.json(await connectAdapterManual(name));
  });
}

export function setupAdapterDisconnectRoute(app: Express): void {
  app.use('/api/adapter/:name/disconnect', tellFailuresAs('message'));
  app.post('/api/adapter/:name/disconnect', async (req, res) => {
    const { name } = req.params;
    const config = loadConfig();
    const entry = config.adapters.find(adapter => adapter.name === name);
    // Unlike connecting, this accepts a name without an entry and goes on to disconnect it.
    if (entry) {
      entry.enabled = false;
      saveConfig(config);
    }
    res.json(await disconnectAdapterManual(name));
  });
}
