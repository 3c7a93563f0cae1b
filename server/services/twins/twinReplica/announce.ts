import { broadcast } from '../../../events/sse.ts';
import type { AcceptedFact, TwinFact } from '../../../shared/records/twins.ts';
import { teamId } from '../../../shared/rules/tables/teamId.ts';
import { identity } from '../identity.ts';
import type { Twin } from './twins.ts';

/** Tells the open pages of something that the team has done. */
export function broadcastFact({ twinId, seq, type, entityKey, actor }: AcceptedFact): void {
  const news = { twinId, seq, type, entityKey };
  switch (type.split('.')[0]) {
    case 'row':
      broadcast('twin_table_changed', {
        seq,
        ...rowNews(news),
        ...(actor.instanceId === identity()?.instanceId && { isOwn: true }),
      });
      break;
    case 'shell':
      broadcast('twin_shell_changed', news);
      break;
    case 'knowledge':
    case 'artifact':
      broadcast('twin_resources_changed', news);
      break;
    default:
      broadcast('twin_execution_changed', news);
  }
}

/** Has the open pages read everything anew: a business has another structure, or another history. */
export function tellAll({ id: twinId, shell }: Pick<Twin, 'id' | 'shell'>): void {
  broadcast('map_updated', {});
  for (const { key } of shell?.definition.tables ?? []) {
    broadcast('twin_table_changed', {
      twinId,
      action: 'table_changed',
      tableId: teamId(twinId, 'table', key),
    });
  }
}

/** What a fact about a row says to those who show the row. */
export function rowNews({ twinId, type, entityKey }: Pick<TwinFact, 'twinId' | 'type' | 'entityKey'>) {
  const tableKey = entityKey.split(':')[0];
  return {
    twinId,
    action: type.replace('.', '_'),
    tableId: teamId(twinId, 'table', tableKey!),
    rowId: teamId(twinId, 'row', entityKey),
    entityKey,
  };
}
