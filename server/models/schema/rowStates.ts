import type { Database } from 'better-sqlite3';
import { addColumns, hasColumn } from './columns.ts';

/**
 * How many rows each table has, and which of them are in which state, by select field. Users define these fields, so no
 * index of SQLite's can hold them; without one, every glance at the map would read all values of all rows. Triggers keep
 * it, whoever writes.
 */
export function indexRows(db: Database): void {
  const isNew = !hasColumn(db, 'map_state_counts', 'count');
  addColumns(db, 'map_tables', 'row_count INTEGER DEFAULT 0');
  db.exec(`CREATE TABLE IF NOT EXISTS map_row_states (
    row_id TEXT NOT NULL,
    field_id TEXT NOT NULL,
    state TEXT NOT NULL,
    updated_at DATETIME NOT NULL,
    PRIMARY KEY (row_id, field_id)
  ) WITHOUT ROWID`);
  db.exec(`CREATE INDEX IF NOT EXISTS idx_map_row_states
    ON map_row_states (field_id, state, updated_at)`);
  db.exec(`CREATE TABLE IF NOT EXISTS map_state_counts (
    field_id TEXT NOT NULL,
    state TEXT NOT NULL,
    count INTEGER NOT NULL,
    PRIMARY KEY (field_id, state)
  ) WITHOUT ROWID`);
  db.exec(`CREATE VIEW IF NOT EXISTS map_read_states AS
    SELECT row.id AS row_id, field.id AS field_id, row.updated_at, CASE WHEN json_valid(row.values_json)
      THEN json_extract(row.values_json, '$."' || field.id || '"') END AS state
    FROM map_table_rows AS row JOIN map_table_fields AS field
      ON field.table_id = row.table_id AND field.type = 'select'`);

  const fill = (where: string) => `INSERT OR IGNORE INTO map_row_states (row_id, field_id, state, updated_at)
    SELECT row_id, field_id, state, COALESCE(updated_at, '') FROM map_read_states WHERE state IS NOT NULL ${where};`;
  const forget = 'DELETE FROM map_row_states WHERE';
  const add = (count: string, row: string) =>
    `UPDATE map_tables SET row_count = row_count ${count} WHERE id = ${row}.table_id;`;
  const count = `UPDATE map_tables SET row_count =
    (SELECT COUNT(*) FROM map_table_rows WHERE table_id = map_tables.id)`;
  const triggers = {
    row_added: ['INSERT ON map_table_rows', add('+ 1', 'NEW'), fill('AND row_id = NEW.id')],
    row_changed: ['UPDATE ON map_table_rows', `${forget} row_id = OLD.id;`, fill('AND row_id = NEW.id')],
    row_deleted: ['DELETE ON map_table_rows', add('- 1', 'OLD'), `${forget} row_id = OLD.id;`],
    field_added: ['INSERT ON map_table_fields', fill('AND field_id = NEW.id')],
    field_deleted: ['DELETE ON map_table_fields', `${forget} field_id = OLD.id;`],
    state_added: [
      'INSERT ON map_row_states',
      `INSERT INTO map_state_counts (field_id, state, count) VALUES (NEW.field_id, NEW.state, 1)
        ON CONFLICT (field_id, state) DO UPDATE SET count = count + 1;`,
    ],
    state_deleted: [
      'DELETE ON map_row_states',
      `UPDATE map_state_counts SET count = count - 1 WHERE field_id = OLD.field_id AND state = OLD.state;
       DELETE FROM map_state_counts WHERE field_id = OLD.field_id AND state = OLD.state AND count = 0;`,
    ],
    // Whoever brings a whole table may bring its rows first.
    table_added: ['INSERT ON map_tables', `${count} WHERE id = NEW.id;`],
  };
  for (const [name, [event, ...actions]] of Object.entries(triggers)) {
    db.exec(`DROP TRIGGER IF EXISTS map_states_${name}`);
    db.exec(`CREATE TRIGGER map_states_${name} AFTER ${event} BEGIN ${actions.join(' ')} END`);
  }
  if (isNew) db.exec(`DELETE FROM map_row_states; DELETE FROM map_state_counts; ${fill('')} ${count}`);
}
