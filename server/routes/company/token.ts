import type { Express } from 'express';
import { tellFailuresAs } from '../../middleware/errors.ts';
import { bindTokenKey, syncToken } from '../../services/company/index.ts';
import { officialChannel } from '../../services/llm/index.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { Refusal } from '../../shared/refusal.ts';
import { loadCompanyServerConfig } from '../../storage/settings/index.ts';

export function setupTokenRoutes(app: Express): void {
  app.use('/api/token', tellFailuresAs('message'));

  app.get('/api/token/status', async (_req, res) => {
    const token = await Promise.try(officialChannel.getStatus).catch(cause => {
      throw new Refusal(500, '官方模型状态读取失败', { code: 'token_status_failed', cause });
    });
    res.json({ success: true, token });
  });

  app.post('/api/token/sync', async (_req, res) => {
    const token = await syncToken(loadCompanyServerConfig()).catch(
      asRefusal(502, 'token_sync_failed', () => '同步失败，请稍后重试'),
    );
    res.json({ success: true, token });
  });

  app.post('/api/token/bind', async (req, res) => {
    const key: unknown = req.body?.api_key;
    const entered = typeof key === 'string' ? key : '';
    const token = await bindTokenKey(loadCompanyServerConfig(), entered).catch(
      asRefusal(400, 'token_bind_failed', messageOf),
    );
    res.json({ success: true, token });
  });
}

/** The page tells what went wrong by the code, in its own words. */
function asRefusal(status: number, fallbackCode: string, describe: (error: unknown) => string) {
  return (error: unknown) => {
    if (error instanceof Refusal) throw error;
    const { code } = error as { code?: unknown };
    throw new Refusal(status, describe(error), {
      code: typeof code === 'string' ? code : fallbackCode,
      details: { general: fallbackCode },
      cause: error,
    });
  };
}
