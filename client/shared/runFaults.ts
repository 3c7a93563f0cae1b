import { RUN_FAULTS } from '../../server/shared/rules/runFaults.ts';
import { translate as t } from './i18n.ts';
import { useDocsStore } from './stores/docs.ts';
import { useLibraryStore } from './stores/library.ts';

/** Why a run doesn't get the knowledge that it must have; it may lack several things. */
const MISSING =
  /Required knowledge (.+?) \([^)]*\) (returned no usable sources|cannot fit one complete source within the knowledge budget)/g;

/** Why a run has failed, or what its agent says; for what the system has to say there are the user's words. */
export function faultText(stored: string): string {
  const fault = Object.entries(RUN_FAULTS).find(([, text]) => text === stored)?.[0];
  if (fault) return t(`runFault.${fault}`);
  return stored.replace(MISSING, (_, name, why: string) =>
    t(`runFault.${why.startsWith('returned') ? 'noSources' : 'noRoom'}`, { name: nameOf(name) }),
  );
}

/** The backend knows documents and libraries without an alias by their ids alone. */
function nameOf(idOrAlias: string): string {
  const doc = useDocsStore().docs.find(({ id }) => id === idOrAlias);
  const library = useLibraryStore().libraries.find(({ id }) => id === idOrAlias);
  return doc?.title ?? library?.name ?? idOrAlias;
}
