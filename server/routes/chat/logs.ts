import type { Express } from 'express';
import { listAllMessages } from '../../models/messageLog.ts';
import { countOf } from '../input.ts';

export function setupLogsRoutes(app: Express): void {
  app.get('/api/logs', (req, res) => {
    res.json({ logs: listAllMessages(countOf(req.query.limit, 50)) });
  });
}
