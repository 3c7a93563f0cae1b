import { broadcast } from '../../../../events/sse.ts';
import { renameOnMap } from '../../../../models/map/lastNames.ts';
import { invalidateCache } from '../../../../runtime/mcp/index.ts';
import { messageOf } from '../../../../shared/messageOf.ts';
import { getDoc, indexLater, takeWhatWasFound } from '../../../knowledge/index.ts';
import type { Installed } from './commit.ts';
import type { AppPackage } from './package.ts';

/** What is found in libraries and documents is no part of them: without it they are read anew. */
export async function takeInLater(
  { folder }: AppPackage,
  { libraries, documents }: Installed,
): Promise<void> {
  for (const { library, isNew } of libraries) {
    await takeWhatWasFound(folder, library.id, isNew).catch(error =>
      console.warn('[AppPackage] 向量导入失败:', messageOf(error)),
    );
  }
  for (const { id, isInstalled } of documents) if (isInstalled) indexLater(id, getDoc(id).content);
}

/** Whoever shows what has come, or works with it, hears of it. */
export function tellInstalled({ ids, documents, newCrew, isCrewRenewed, servers }: Installed): void {
  for (const id of ids.newAgents) broadcast('agent_created', { id });
  for (const { id, oldName, name } of ids.renewedAgents) {
    renameOnMap(id, oldName, name);
    broadcast('agent_updated', { id });
  }
  for (const card of ids.newCards) broadcast('plandeck_created', card);
  for (const id of ids.renewedCards) broadcast('plandeck_updated', { id });
  if (newCrew && isCrewRenewed) broadcast('crew_updated', { action: 'updated', crewId: newCrew.id });
  else if (newCrew) broadcast('crew_updated', { action: 'created', crew: newCrew });
  for (const { server, isNew } of servers) {
    if (!isNew) invalidateCache(server.id);
    const change = isNew
      ? ({ action: 'created', server } as const)
      : ({ action: 'updated', serverId: server.id, server } as const);
    broadcast('mcp_updated', change);
  }
  for (const { id, folder, isInstalled, isNew } of documents) {
    if (!isInstalled) continue;
    if (isNew) broadcast('doc_created', { id, title: getDoc(id).title, folder });
    else broadcast('doc_updated', { id, folder });
  }
}
