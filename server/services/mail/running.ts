import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { DATA_DIR } from '../../config.ts';
import { broadcast } from '../../events/sse.ts';
import { t } from '../../i18n/index.ts';
import { parentPort } from '../../lifecycle/parentPort.ts';
import type { Stop } from '../../lifecycle/parts.ts';
import { logStartup } from '../../lifecycle/systemState.ts';
import { Refusal } from '../../shared/refusal.ts';
import { isDamage } from './database/damage.ts';
import { repairDatabase } from './database/repair.ts';
import { createMailService, stopMailService } from './service.ts';
import { listAside } from './setAside.ts';
import type { MailService } from './types.ts';

const FOLDER = join(DATA_DIR, 'mail');
/** Why there is no mail. */
let failure = '';
let running: MailService | null = null;
/** Ends when the repair does that is under way. */
let repair: Promise<void> | null = null;
let isStopped = false;

/** Opens the user's mail; without it the workbench still runs. */
export function startMail(): Stop {
  try {
    refuseEmptied();
    open();
  } catch (error) {
    if (isDamage(error)) openRepaired();
    else fail(error);
  }
  return stopMail;
}

/** Whoever has stored a password has had a database: an emptied one isn't new. */
function refuseEmptied(): void {
  const isEmpty = statSync(join(FOLDER, 'mail.db'), { throwIfNoEntry: false })?.size === 0;
  const secrets = join(FOLDER, 'secrets');
  if (!isEmpty || !existsSync(secrets) || !readdirSync(secrets).some(name => name.endsWith('.json'))) return;
  throw Object.assign(new Error('mail.db is empty'), { code: 'SQLITE_NOTADB' });
}

function open(): void {
  running = createMailService(DATA_DIR, parentPort, repairLater);
  failure = '';
  logStartup('info', '邮件工作台已就绪');
}

function openRepaired(): void {
  try {
    repairDatabase(FOLDER);
    open();
  } catch (error) {
    fail(error);
  }
}

function fail(error: unknown): void {
  failure = (error as Error).message;
  logStartup('warn', `邮件工作台暂不可用：${failure}`);
}

/** Some damage shows only when somebody comes to it. */
function repairLater(): void {
  if (!running) return;
  repair ??= close()
    .catch(error => console.warn('[Mail] The damaged mail could not be closed:', error))
    .then(() => {
      if (isStopped) return;
      openRepaired();
      broadcast('mail_account_updated', { accountId: '' });
    })
    .finally(() => {
      repair = null;
    });
}

async function stopMail(): Promise<void> {
  isStopped = true;
  await repair;
  await close();
}

async function close(): Promise<void> {
  const mail = running;
  running = null;
  if (mail) await stopMailService(mail);
}

/** What the user should know: that there is no mail, and which damaged files were set aside. */
export function mailFaults(): string[] {
  const asides = [
    ...listAside(FOLDER).map(file => t('mail.damaged.database', { file })),
    ...listAside(join(FOLDER, 'secrets')).map(file => t('mail.damaged.key', { file })),
  ];
  return running || !failure ? asides : [failure, ...asides];
}

export const isMailRunning = (): boolean => running !== null;

export function mailService(): MailService {
  if (!running) throw new Refusal(503, failure || t('mail.unavailable'));
  return running;
}
