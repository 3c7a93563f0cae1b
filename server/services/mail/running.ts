import { DATA_DIR } from '../../config.ts';
import { t } from '../../i18n/index.ts';
import { parentPort } from '../../lifecycle/parentPort.ts';
import type { Stop } from '../../lifecycle/parts.ts';
import { logStartup } from '../../lifecycle/systemState.ts';
import { Refusal } from '../../shared/refusal.ts';
import { createMailService, stopMailService } from './service.ts';
import type { MailService } from './types.ts';

let running: MailService | null = null;

/** Opens the user's mail; without it the workbench still runs. */
export function startMail(): Stop {
  try {
    running = createMailService(DATA_DIR, parentPort);
    logStartup('info', '邮件工作台已就绪');
  } catch (error) {
    logStartup('warn', `邮件工作台暂不可用：${(error as Error).message}`);
  }
  return stopMail;
}

async function stopMail(): Promise<void> {
  const mail = running;
  running = null;
  if (mail) await stopMailService(mail);
}

export const isMailRunning = (): boolean => running !== null;

export function mailService(): MailService {
  if (!running) throw new Refusal(503, t('mail.unavailable'));
  return running;
}
