/*
 * Loads the tables and rows that a set of entity keys points to, then answers lookups from memory.
 * Reading groups the keys by table, asks for the tables side by side and fills one map through the
 * private constructor. The lookups search that map without further requests, so a new state needs
 * a new read.
 */
import type { BusinessTable, TableRow } from '../../../server/shared/records/tables.ts';
import { titleOfRow } from '../../../server/shared/rules/tables/rowTitles.ts';
import { teamId } from '../../../server/shared/rules/tables/teamId.ts';
import { api } from '../../shared/api/index.ts';

/** As many as the backend reads at once. */
const MAX_ROWS = 200;

interface KnownTable {
  table: BusinessTable;
  rows: TableRow[];
}

/**
 * From "offers:tents" it takes "offers"; a key without a colon comes back whole.
 */
export const tableKeyOf = (entityKey: string): string => entityKey.split(':')[0]!;

/** The rows that others name by `<table>:<row>`, as far as this device knows them. */
export class NamedRows {
  readonly #twinId: string;
  readonly #tables: Map<string, KnownTable>;

  private constructor(twinId: string, tables: Map<string, KnownTable>) {
    this.#twinId = twinId;
    this.#tables = tables;
  }

  static async read(twinId: string, entityKeys: string[]): Promise<NamedRows> {
    // The Set drops repeated keys first, so that they don't use up places below MAX_ROWS.
    const byTable = Object.entries(Object.groupBy(new Set(entityKeys), tableKeyOf));
    const tables = await Promise.all(
      byTable.map(async ([key, keys = []]) => {
        const id = teamId(twinId, 'table', key);
        // Of 250 keys in one table the last 50 are not asked for, and a lookup of their rows finds
        // nothing.
        const ids = keys.slice(0, MAX_ROWS).map(each => teamId(twinId, 'row', each));
        // The active version may have no such table any more.
        const read = Promise.all([api.getMapTable(id), api.getSharedRowsById(id, ids)]).catch(() => null);
        const [table, rows] = (await read) ?? [];
        // A table that couldn't be read gives an empty list, which flat() removes below, so the
        // other tables still arrive.
        return table && rows ? [[key, { table: table.table, rows: rows.rows }] as const] : [];
      }),
    );
    return new NamedRows(twinId, new Map(tables.flat()));
  }

  table = (entityKey: string): BusinessTable | undefined => this.#tables.get(tableKeyOf(entityKey))?.table;

  row = (entityKey: string): TableRow | undefined =>
    this.#tables
      .get(tableKeyOf(entityKey))
      ?.rows.find(({ id }) => id === teamId(this.#twinId, 'row', entityKey));

  /** "Offers · Tents". */
  title(entityKey: string): string {
    const [table, row] = [this.table(entityKey), this.row(entityKey)];
    // Without a known row only the table's name remains, and without a known table its key.
    return [table?.name ?? tableKeyOf(entityKey), table && row && titleOfRow(row, table)]
      .filter(Boolean)
      .join(' · ');
  }
}
