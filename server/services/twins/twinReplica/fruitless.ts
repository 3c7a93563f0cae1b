import { t } from '../../../i18n/index.ts';
import { reasonText } from '../../../i18n/reasonText.ts';
import { notifyOnce, notifyUser } from '../../../models/notices.ts';
import { isInBatch } from '../../../models/twins/batches.ts';
import type { AcceptedFact, TwinActor, TwinRequest } from '../../../shared/records/twins.ts';
import { rowLines } from '../../../shared/rules/tables/rowLines.ts';
import { teamId } from '../../../shared/rules/tables/teamId.ts';
import { companyNow } from '../companyTime.ts';
import { type Identity, identity } from '../identity.ts';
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
  if (rows.length > 0) notifyUser('agent_notice', textOf(twin, rows));
}

function textOf(twin: Twin, rows: Fruitless[]): string {
  const lines = rows.map(({ key, why }) => {
    const row = { id: teamId(twin.id, 'row', key), title: titleOf(twin, key), remark: reasonText(why) };
    return rowLines(teamId(twin.id, 'table', key.split(':')[0]!), [row]);
  });
  return t('twins.fruitless', { business: twin.name, rows: lines.join('\n') });
}

/** What a batch has asked for is told by that alone. */
const isAlone = ({ requestId }: Pick<TwinRequest, 'requestId'>): boolean => !isInBatch(requestId);

/** What the user has asked for and these facts have ended without a result. */
export function listFruitless({ records }: Twin, facts: AcceptedFact[]): Fruitless[] {
  const isOwn = isBy(identity());
  return facts.flatMap((fact): Fruitless[] => {
    const { entityKey: key, type, payload } = fact;
    if (type === 'row.deleted') {
      if (isOwn(fact.actor)) return [];
      const waits = ({ entityKey, status }: TwinRequest) => entityKey === key && status === 'requested';
      return listOwn(records)
        .filter(request => waits(request) && isAlone(request))
        .map(() => ({ key, why: 'ROW_NOT_FOUND' }));
    }
    if (type !== 'execution.failed' && type !== 'execution.cancelled') return [];
    if (!isOwn(records.find('requests', payload.requestId)?.requestedBy)) return [];
    if (!isAlone(payload)) return [];
    if (type === 'execution.failed') return payload.error === REPEATED ? [] : [{ key, why: payload.error }];
    return isOwn(fact.actor) ? [] : [{ key, why: 'CANCELLED' }];
  });
}

/** Whoever holds a claim may be a little late, */
const PATIENCE_MS = 10 * 60_000;
/** and what was left long ago is no news. */
const NEWS_MS = 24 * 60 * 60_000;

/** Tells of what the user has asked for and a device has taken that never came back: nobody else tells its end. */
export function tellLeft(twin: Twin): void {
  for (const { requestId, entityKey: key, status } of listOwn(twin.records)) {
    const claim = twin.records.find('claims', key);
    if (status !== 'claimed' || claim?.requestId !== requestId) continue;
    const lateMs = companyNow() - Date.parse(claim.leaseUntil);
    if (lateMs < PATIENCE_MS || lateMs > NEWS_MS || !isAlone({ requestId })) continue;
    notifyOnce(`team-work-${requestId}`, 'agent_notice', textOf(twin, [{ key, why: 'EXECUTION_LEFT' }]));
  }
}

/** What the user has asked for and a company that was restored from a backup doesn't know any more. */
export const listForgotten = (before: TwinRecords, now: TwinRecords): Fruitless[] =>
  listOwn(before)
    .filter(({ requestId, status }) => /requested|claimed/.test(status) && !now.find('requests', requestId))
    .filter(isAlone)
    .map(({ entityKey: key }) => ({ key, why: 'EXECUTION_REQUEST_NOT_FOUND' }));

function listOwn(records: TwinRecords): TwinRequest[] {
  const isMine = isBy(identity());
  return [...records.all('requests').values()].filter(({ requestedBy }) => isMine(requestedBy));
}

const isBy =
  (member: Identity | null) =>
  (actor: TwinActor | undefined): boolean =>
    actor?.memberId === member?.memberId && actor?.instanceId === member?.instanceId;
