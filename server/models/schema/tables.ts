import type { Database } from 'better-sqlite3';
import { addColumns, hasColumn } from './columns.ts';

/** The business tables of the map. */
export function createBusinessTables(db: Database): void {
  db.exec(`CREATE TABLE IF NOT EXISTS map_tables (
    id TEXT PRIMARY KEY,
    node_id TEXT NOT NULL,
    business_id TEXT,
    name TEXT NOT NULL,
    icon TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT
  )`);
  addColumns(db, 'map_tables', 'business_id TEXT', 'logical_key TEXT');
  db.exec(`UPDATE map_tables SET business_id = (
      SELECT map_pipelines.business_id FROM map_nodes
      JOIN map_pipelines ON map_pipelines.id = map_nodes.pipeline_id
      WHERE map_nodes.id = map_tables.node_id
    ) WHERE business_id IS NULL OR business_id = ''`);
  db.exec('CREATE INDEX IF NOT EXISTS idx_map_tables_biz ON map_tables (business_id)');
  db.exec('CREATE INDEX IF NOT EXISTS idx_map_tables_node ON map_tables (node_id)');

  db.exec(`CREATE TABLE IF NOT EXISTS map_table_fields (
    id TEXT PRIMARY KEY,
    table_id TEXT NOT NULL,
    name TEXT NOT NULL,
    type TEXT NOT NULL DEFAULT 'text',
    options_json TEXT,
    ref_table_id TEXT,
    required INTEGER DEFAULT 0,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT
  )`);
  db.exec('CREATE INDEX IF NOT EXISTS idx_map_table_fields_table ON map_table_fields (table_id)');
  addColumns(db, 'map_table_fields', 'logical_key TEXT');

  db.exec(`CREATE TABLE IF NOT EXISTS map_table_rows (
    id TEXT PRIMARY KEY,
    table_id TEXT NOT NULL,
    values_json TEXT NOT NULL DEFAULT '{}',
    created_by TEXT DEFAULT 'user',
    updated_by TEXT DEFAULT 'user',
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    updated_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
  db.exec('CREATE INDEX IF NOT EXISTS idx_map_table_rows_table ON map_table_rows (table_id)');
  db.exec('CREATE INDEX IF NOT EXISTS idx_map_table_rows_age ON map_table_rows (table_id, created_at)');
  indexRows(db);

  // What agents have taken to work on in turns that have not ended.
  db.exec(`CREATE TABLE IF NOT EXISTS map_row_claims (
    row_id TEXT PRIMARY KEY,
    task_id TEXT NOT NULL,
    agent_id TEXT NOT NULL,
    field_id TEXT NOT NULL,
    state TEXT NOT NULL
  )`);
}

/**
 * How many rows each table has, and which row is in which state, by select field. Users define these fields, so no index
 * of SQLite's can hold them; without one, every glance at the map would read all values of all rows. Triggers keep it,
 * whoever writes.
 */
function indexRows(db: Database): void {
  const isNew = !hasColumn(db, 'map_tables', 'row_count');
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
  db.exec(`CREATE VIEW IF NOT EXISTS map_read_states AS
    SELECT row.id AS row_id, field.id AS field_id, row.updated_at, CASE WHEN json_valid(row.values_json)
      THEN json_extract(row.values_json, '$."' || field.id || '"') END AS state
    FROM map_table_rows AS row JOIN map_table_fields AS field
      ON field.table_id = row.table_id AND field.type = 'select'`);

  const fill = (where: string) => `INSERT OR REPLACE INTO map_row_states (row_id, field_id, state, updated_at)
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
    // Whoever brings a whole table may bring its rows first.
    table_added: ['INSERT ON map_tables', `${count} WHERE id = NEW.id;`],
  };
  for (const [name, [event, ...actions]] of Object.entries(triggers)) {
    db.exec(`DROP TRIGGER IF EXISTS map_states_${name}`);
    db.exec(`CREATE TRIGGER map_states_${name} AFTER ${event} BEGIN ${actions.join(' ')} END`);
  }
  if (isNew) db.exec(`${fill('')} ${count}`);
}
