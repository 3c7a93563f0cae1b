import { t } from '../../../i18n/index.ts';
import type texts from '../../../i18n/locales/zh-CN/appBridge.ts';
import { Refusal } from '../../../shared/refusal.ts';

/** What the page of an app knows failures by. */
type Code = 'PERMISSION_DENIED' | 'NOT_FOUND' | 'NO_WORKFLOW' | 'INVALID_ARGUMENT' | 'UPSTREAM_ERROR';

const STATUSES: Partial<Record<Code, number>> = {
  PERMISSION_DENIED: 403,
  NOT_FOUND: 404,
  NO_WORKFLOW: 409,
  INVALID_ARGUMENT: 400,
};

/** Something that the page can't have, in words of the catalogue. */
export const fault = (code: Code, why: keyof typeof texts, params?: Record<string, unknown>): Refusal =>
  faultInWords(code, t(`appBridge.${why}`, params));

export const faultInWords = (code: Code, message: string, status = STATUSES[code] ?? 500): Refusal =>
  new Refusal(status, message, { code });

/** What users read of the failures that they can do something about. */
const DISK_FAULTS: Record<string, keyof typeof texts> = {
  ENOENT: 'noSuchFile',
  ENOTDIR: 'notAFolder',
  EISDIR: 'notAFile',
  EACCES: 'noAccess',
  EPERM: 'noAccess',
  EROFS: 'noAccess',
  ENOSPC: 'diskFull',
};

/** What the disk refuses is the page's to know, but for where on this computer that was; it is no fault of the backend. */
export async function tellDiskFaults<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    const { code, message, syscall } = error as NodeJS.ErrnoException;
    if (!syscall || !code) throw error;
    const why = DISK_FAULTS[code];
    const text = why ? t(`appBridge.${why}`) : message.replace(/, \w+ '.*/s, '');
    throw new Refusal(500, text, { code, cause: error });
  }
}
