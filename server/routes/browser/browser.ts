import type { Express } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import * as browser from '../../services/browser/index.ts';
import { browserPermissions } from '../../storage/settings/index.ts';

const BASE = '/api/agent-browser/:chatId';

/** What the window of a chat's browser tells, and what the user decides there. */
export function setupAgentBrowserRoutes(app: Express): void {
  app.use('/api/agent-browser', tellFailuresAs('coded-error'));

  app.get(`${BASE}/permissions`, ({ params: { chatId } }, res) => {
    browser.assertChatId(chatId);
    res.json({ permissions: browserPermissions.list(chatId) });
  });
  app.put(`${BASE}/permissions`, ({ params: { chatId }, body }, res) => {
    browser.assertChatId(chatId);
    res.json({ permissions: browserPermissions.update(chatId, body.permission, body.mode) });
  });

  app.post(`${BASE}/ready`, ({ params: { chatId }, body }, res) => {
    res.json(browser.markReady(chatId, body));
  });
  app.post(`${BASE}/navigation/:navigationId/take`, ({ params: { chatId, navigationId } }, res) => {
    res.json(browser.takeNavigation(chatId, navigationId));
  });
  app.post(`${BASE}/invalidate`, ({ params: { chatId }, body }, res) => {
    browser.invalidate(chatId, body.reason);
    res.json({ ok: true });
  });
  app.post(`${BASE}/disconnect`, ({ params: { chatId } }, res) => {
    browser.hostDisconnected(chatId);
    res.json({ ok: true });
  });

  app.post(`${BASE}/operation/:reqId`, ({ params: { chatId, reqId } }, res) => {
    res.json(browser.operation(chatId, reqId));
  });
  app.post(`${BASE}/respond`, ({ params: { chatId }, body }, res) => {
    browser.respond(chatId, body);
    res.json({ ok: true });
  });

  app.post(`${BASE}/confirm`, ({ params: { chatId }, body }, res) => {
    browser.confirm(chatId, body.reqId, body.approved === true);
    res.json({ ok: true });
  });
  app.post(`${BASE}/takeover`, ({ params: { chatId }, body }, res) => {
    res.json(browser.setTakeover(chatId, body.active));
  });
  app.post(`${BASE}/end`, ({ params: { chatId } }, res) => {
    res.json(browser.end(chatId));
  });
}
