import { readMissingOutput, readRunFault } from '../shared/rules/messages/runFaults.ts';
import { t } from './index.ts';

/** Why some work has come to nothing, in the user's words where the record has a code, or words of the system. */
export function reasonText(stored: string): string {
  const name = readMissingOutput(stored);
  if (name) return t('reasons.missingOutput', { name });
  const key = `reasons.${readRunFault(stored) ?? stored}`;
  const words = t(key);
  if (words !== key) return words;
  return /^[A-Z_]*$/.test(stored) ? t('reasons.workFailed') : stored;
}
