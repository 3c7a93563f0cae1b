import {
  readMissingOutput,
  readRunFault,
  retellKnowledgeFaults,
} from '../../../server/shared/rules/messages/runFaults.ts';
import { translate as t } from '../i18n.ts';
import { useDocsStore } from '../stores/docs.ts';
import { useLibraryStore } from '../stores/library.ts';

/** Why a run has failed, or what its agent says; for what the system has to say there are the user's words. */
export function faultText(stored: string): string {
  const fault = readRunFault(stored);
  if (fault) return t(`runFault.${fault}`);
  const missing = readMissingOutput(stored);
  if (missing) return t('runFault.missingOutput', { name: missing });
  return retellKnowledgeFaults(stored, (why, name) => t(`runFault.${why}`, { name: nameOf(name) }));
}

/** The backend knows documents and libraries without an alias by their ids alone. */
function nameOf(idOrAlias: string): string {
  const doc = useDocsStore().docs.find(({ id }) => id === idOrAlias);
  const library = useLibraryStore().libraries.find(({ id }) => id === idOrAlias);
  return doc?.title ?? library?.name ?? idOrAlias;
}
