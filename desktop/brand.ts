import { getCachedBranding } from '../server/services/company/index.ts';
import { DATA_DIR } from './config.ts';

/** The brand as it is now: it may change at any moment, so nobody keeps it. */
export function currentBranding(): ReturnType<typeof getCachedBranding> {
  try {
    return getCachedBranding(DATA_DIR);
  } catch {
    return { title: 'Vantrel', iconPath: null, splashPath: null };
  }
}
