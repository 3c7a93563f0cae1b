import { RUN_FAULTS } from '../../server/shared/rules/runFaults.ts';
import { translate as t } from './i18n.ts';

const NO_SOURCES = /Required knowledge (.+?) \([^)]*\) returned no usable sources/g;

/** Why a run has failed, or what its agent says; for what the system has to say there are the user's words. */
export function faultText(stored: string): string {
  const fault = Object.entries(RUN_FAULTS).find(([, text]) => text === stored)?.[0];
  if (fault) return t(`runFault.${fault}`);
  return stored.replace(NO_SOURCES, (_, name) => t('runFault.noSources', { name }));
}
