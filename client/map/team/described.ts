import { teamId } from '../../../server/shared/rules/tables/teamId.ts';
import { api } from '../../shared/api/index.ts';
import type { ListedRequest, OutboxEntry } from '../../shared/api/teamTwins.ts';
import { translate as t } from '../../shared/i18n.ts';
import { NamedRows, tableKeyOf } from './namedRows.ts';

export interface DescribedEntry extends OutboxEntry {
  /** What it is about, as far as this device still knows it. */
  title: string;
  changes: { name: string; before: string; after: string }[];
}

/** Says of each change that waits what it changes, so that nobody gives it up blindly. */
export async function readOutbox(twinId: string): Promise<DescribedEntry[]> {
  const { items } = await api.getTeamTwinOutbox(twinId);
  const keys = items.filter(isOfRow).map(({ fact }) => fact.entityKey);
  const rows = await NamedRows.read(twinId, keys);
  return items.map(item => describe(twinId, item, rows));
}

const isOfRow = ({ fact }: OutboxEntry): boolean => fact.type.startsWith('row.');

function describe(twinId: string, item: OutboxEntry, rows: NamedRows): DescribedEntry {
  const { entityKey, payload: given } = item.fact;
  const payload = given as Record<string, unknown>;
  if (!isOfRow(item)) {
    const name = payload.title ?? payload.name ?? payload.capabilityKey ?? payload.actionKey ?? '';
    return { ...item, title: String(name), changes: [] };
  }
  const written = Object.entries((payload.values ?? payload.set ?? {}) as Record<string, unknown>);
  const values = written.filter(([key]) => item.lateFields?.includes(key) ?? true);
  const { fields = [] } = rows.table(entityKey) ?? {};
  const row = rows.row(entityKey);
  // A new row is nowhere but here.
  const before = item.fact.type === 'row.created' ? {} : row?.values;
  return {
    ...item,
    // That is the reason, and says more than that the row has changed.
    ...(item.error && row?.isDeleted && { error: 'ROW_NOT_FOUND' }),
    ...(item.isForbidden && { error: 'CHANGE_FORBIDDEN' }),
    title: rows.title(entityKey),
    changes: values.map(([key, value]) => {
      const id = teamId(twinId, 'field', tableKeyOf(entityKey), key);
      const name = fields.find(field => field.id === id)?.name ?? key;
      return { name, before: textOf(before?.[id]), after: textOf(value) };
    }),
  };
}

function textOf(value: unknown): string {
  if (value === null || value === undefined || value === '') return t('mapSharing.team.cleared');
  return typeof value === 'object' ? String((value as { name?: string }).name ?? '') : String(value);
}

export type DescribedRequest = ListedRequest & { title: string };

/** What members ask each other to do, with the rows that it is about: first what waits or goes on, and each time the newest. */
export async function readWork(twinId: string) {
  const { requests, responsibilities, now } = await api.getTeamTwinExecutions(twinId);
  const isOpen = ({ status, isRowGone }: ListedRequest) => !isRowGone && /^(requested|claimed)$/.test(status);
  const rank = (request: ListedRequest) => `${Number(isOpen(request))} ${request.requestedAt ?? ''}`;
  const sorted = requests.toSorted((one, other) => (rank(one) < rank(other) ? 1 : -1));
  const rows = await NamedRows.read(
    twinId,
    sorted.map(({ entityKey }) => entityKey),
  );
  const described = sorted.map(request => ({ ...request, title: rows.title(request.entityKey) }));
  return { requests: described, responsibilities, aheadMs: Date.parse(now) - Date.now() };
}
