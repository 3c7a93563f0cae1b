import { t } from '../../../i18n/index.ts';
import { reasonText } from '../../../i18n/reasonText.ts';
import { notifyUser } from '../../../models/notices.ts';
import type { AcceptedFact, TwinActor, TwinRequest } from '../../../shared/records/twins.ts';
import { rowLines } from '../../../shared/rules/tables/rowLines.ts';
import { teamId } from '../../../shared/rules/tables/teamId.ts';
import { identity } from '../identity.ts';
import { titleOf } from './names.ts';
import type { TwinRecords } from './records.ts';
import type { Twin } from './twins.ts';

/** A row at which work that the user has asked for has come to nothing. */
interface Fruitless {
  key: string;
  /** In words, or the code of a rule. */
  why: string;
}

/** The work at the row was done again, and the other request tells what has come of it. */
export const REPEATED = 'EXECUTION_REPEATED';

export function tellFruitless(twin: Twin, rows: Fruitless[]): void {
  if (rows.length === 0) return;
  const lines = rows.map(({ key, why }) => {
    const row = { id: teamId(twin.id, 'row', key), title: titleOf(twin, key), remark: reasonText(why) };
    return rowLines(teamId(twin.id, 'table', key.split(':')[0]!), [row]);
  });
  notifyUser('agent_notice', t('twins.fruitless', { business: twin.name, rows: lines.join('\n') }));
}

/** What the user has asked for and these facts have ended without a result. */
export function listFruitless({ records }: Twin, facts: AcceptedFact[]): Fruitless[] {
  return facts.flatMap((fact): Fruitless[] => {
    const { entityKey: key, type, payload } = fact;
    if (type === 'row.deleted') {
      if (isOwn(fact.actor)) return [];
      const waits = ({ entityKey, status }: TwinRequest) => entityKey === key && status === 'requested';
      return listOwn(records)
        .filter(waits)
        .map(() => ({ key, why: 'ROW_NOT_FOUND' }));
    }
    if (type !== 'execution.failed' && type !== 'execution.cancelled') return [];
    if (!isOwn(records.find('requests', payload.requestId)?.requestedBy)) return [];
    if (type === 'execution.failed') return payload.error === REPEATED ? [] : [{ key, why: payload.error }];
    return isOwn(fact.actor) ? [] : [{ key, why: 'CANCELLED' }];
  });
}

/** What the user has asked for and a company that was restored from a backup doesn't know any more. */
export const listForgotten = (before: TwinRecords, now: TwinRecords): Fruitless[] =>
  listOwn(before)
    .filter(({ requestId, status }) => /requested|claimed/.test(status) && !now.find('requests', requestId))
    .map(({ entityKey: key }) => ({ key, why: 'EXECUTION_REQUEST_NOT_FOUND' }));

const listOwn = (records: TwinRecords): TwinRequest[] =>
  [...records.all('requests').values()].filter(({ requestedBy }) => isOwn(requestedBy));

function isOwn(actor: TwinActor | undefined): boolean {
  const member = identity();
  return actor?.memberId === member?.memberId && actor?.instanceId === member?.instanceId;
}
