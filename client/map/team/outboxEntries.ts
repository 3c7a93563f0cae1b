/*
 * Turns each waiting outbox entry into a title and a list of values before and after. The entries
 * come first, then each table they concern is read once with its rows, and describing matches both
 * through ids built with teamId. An entry whose table can't be read is still listed, with raw keys
 * in place of names.
 */
import type { BusinessTable, TableRow } from '../../../server/shared/records/tables.ts';
import { titleOfRow } from '../../../server/shared/rules/rowTitles.ts';
import { teamId } from '../../../server/shared/rules/teamId.ts';
import { api } from '../../shared/api/index.ts';
import type { OutboxEntry } from '../../shared/api/teamTwins.ts';
import { translate as t } from '../../shared/i18n.ts';

export interface DescribedEntry extends OutboxEntry {
  /** What it is about, as far as this device still knows it. */
  title: string;
  changes: { name: string; before: string; after: string }[];
}

/** Says of each change that waits what it changes, so that nobody gives it up blindly. */
export async function readOutbox(twinId: string): Promise<DescribedEntry[]> {
  const { items } = await api.getTeamTwinOutbox(twinId);
  // Only entries about rows need a table, and the Set has each table read once however many
  // entries concern it.
  const tableKeys = new Set(items.filter(isOfRow).map(tableKeyOf));
  const known = new Map(
    await Promise.all([...tableKeys].map(async key => [key, await readTable(twinId, key, items)] as const)),
  );
  return items.map(item => describe(twinId, item, known.get(tableKeyOf(item))));
}

const isOfRow = ({ fact }: OutboxEntry): boolean => fact.type.startsWith('row.');
const tableKeyOf = ({ fact }: OutboxEntry): string => fact.entityKey.split(':')[0]!;

interface KnownTable {
  table: BusinessTable;
  rows: TableRow[];
}

/** Nothing when the business is closed. */
async function readTable(twinId: string, key: string, items: OutboxEntry[]): Promise<KnownTable | null> {
  const id = teamId(twinId, 'table', key);
  const own = items.filter(item => isOfRow(item) && tableKeyOf(item) === key);
  // Several entries may change the same row; it is asked for once and takes one place below
  // MAX_ROWS.
  const ids = new Set(own.map(({ fact }) => teamId(twinId, 'row', fact.entityKey)));
  try {
    const [{ table }, { rows }] = await Promise.all([
      api.getMapTable(id),
      api.getMapTableRowsById(id, [...ids].slice(0, MAX_ROWS)),
    ]);
    return { table, rows };
  } catch {
    // Caught here, a failure costs only this table its names; otherwise it would reject the
    // Promise.all in readOutbox and leave the user without any list.
    return null;
  }
}

const MAX_ROWS = 200;

function describe(twinId: string, item: OutboxEntry, known?: KnownTable | null): DescribedEntry {
  const { fact } = item;
  const payload = fact.payload as Record<string, unknown>;
  if (!isOfRow(item)) {
    // The first of these that is neither null nor undefined wins, so an empty title is kept and
    // the name behind it isn't used.
    const name = payload.title ?? payload.name ?? payload.capabilityKey ?? payload.actionKey ?? '';
    return { ...item, title: String(name), changes: [] };
  }
  // A payload with neither values nor set leads to an empty list of changes.
  const values = Object.entries((payload.values ?? payload.set ?? {}) as Record<string, unknown>);
  const row = known?.rows.find(({ id }) => id === teamId(twinId, 'row', fact.entityKey));
  const tableKey = tableKeyOf(item);
  const fieldOf = (key: string) =>
    known?.table.fields.find(({ id }) => id === teamId(twinId, 'field', tableKey, key));
  const told = [known?.table.name ?? tableKey, known && row && titleOfRow(row, known.table)];
  return {
    ...item,
    title: told.filter(Boolean).join(' · '),
    changes: values.map(([key, value]) => {
      const field = fieldOf(key);
      // The payload names fields by key, but confirmed values are stored by field id, so the field
      // has to be found first.
      const before = field && row?.confirmedValues?.[field.id];
      return { name: field?.name ?? key, before: textOf(before), after: textOf(value) };
    }),
  };
}

function textOf(value: unknown): string {
  // Zero and false pass this check and appear as "0" and "false"; an object is shown by its name.
  if (value === null || value === undefined || value === '') return t('mapSharing.team.cleared');
  return typeof value === 'object' ? String((value as { name?: string }).name ?? '') : String(value);
}
