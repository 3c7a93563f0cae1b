import { t } from '../i18n/index.ts';

/** What keeps the backend from starting, when that is for the user to mend; null for any other error. */
export function explainStartFailure(error: unknown): string | null {
  const { code = '', message: reason, syscall } = error as NodeJS.ErrnoException;
  if (code === 'ERR_SOCKET_BAD_PORT') return t('start.noPort');
  if (syscall === 'listen') return t('start.portInUse', { reason });
  if (/ENOSPC|SQLITE_FULL/.test(code)) return t('start.diskFull');
  if (/SQLITE_(CORRUPT|NOTADB)/.test(code)) return t('start.damagedDatabase', { reason });
  if (syscall === 'mkdir' || /EACCES|EPERM|EROFS|SQLITE_(READONLY|CANTOPEN|IOERR)/.test(code))
    return t('start.closedFolder', { reason });
  return null;
}
