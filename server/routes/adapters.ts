/*
 * Two POST routes that switch an adapter on or off by name. Each saves the enabled flag in the
 * config first and then connects or disconnects, answering with what that call returns. A wrapper
 * around both handlers turns whatever they throw into a 500.
 */
import type { Express, RequestHandler } from 'express';
import { loadConfig, saveConfig } from '../config.ts';
import {
  adapterConfigs,
  connectAdapterManual,
  disconnectAdapterManual,
} from '../services/adapters/wiring.ts';

export function setupAdapterConnectRoute(app: Express): void {
  app.post(
    '/api/adapter/:name/connect',
    answering('Connect', async (req, res) => {
      const name = String(req.params.name);
      const config = loadConfig();
      const entry = config.adapters.find(adapter => adapter.name === name);
      if (!entry) {
        res.status(404).json({ success: false, message: 'Adapter not found' });
        return;
      }
      entry.enabled = true;
      saveConfig(config);
      // Entered before connecting, as the call below is given only the name.
      adapterConfigs.set(name, entry);
      res.json(await connectAdapterManual(name));
    }),
  );
}

export function setupAdapterDisconnectRoute(app: Express): void {
  app.post(
    '/api/adapter/:name/disconnect',
    answering('Disconnect', async (req, res) => {
      const name = String(req.params.name);
      const config = loadConfig();
      const entry = config.adapters.find(adapter => adapter.name === name);
      // An unknown name changes no config, but the disconnect is still tried.
      if (entry) {
        entry.enabled = false;
        saveConfig(config);
      }
      res.json(await disconnectAdapterManual(name));
    }),
  );
}

/** These routes stand below the shared error handler and answer their failures themselves. */
function answering(action: string, handler: RequestHandler): RequestHandler {
  return async (req, res, next) => {
    try {
      // Without the await, a rejected handler would slip past the catch.
      await handler(req, res, next);
    } catch (error) {
      console.error(`[API] ${action} error:`, error);
      res.status(500).json({ success: false, message: (error as Error).message });
    }
  };
}
