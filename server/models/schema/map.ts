import type { Database } from 'better-sqlite3';
import { ROWS_WATCHED, TABLE_WATCHED } from '../../shared/rules/messages/agentPrompts.ts';
import { addColumns, hasColumn } from './columns.ts';

/** The business map. */
export function createMapTables(db: Database): void {
  db.exec(`CREATE TABLE IF NOT EXISTS map_businesses (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    description TEXT,
    color TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT,
    package_json TEXT
  )`);
  addColumns(db, 'map_businesses', 'description TEXT', 'logical_key TEXT', 'package_json TEXT');

  db.exec(`CREATE TABLE IF NOT EXISTS map_pipelines (
    id TEXT PRIMARY KEY,
    business_id TEXT NOT NULL,
    name TEXT NOT NULL,
    description TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT
  )`);
  addColumns(db, 'map_pipelines', 'description TEXT', 'logical_key TEXT');
  db.exec('CREATE INDEX IF NOT EXISTS idx_map_pipelines_biz ON map_pipelines (business_id)');

  db.exec(`CREATE TABLE IF NOT EXISTS map_nodes (
    id TEXT PRIMARY KEY,
    pipeline_id TEXT NOT NULL,
    name TEXT NOT NULL,
    description TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    execution_mode TEXT,
    contract_json TEXT,
    logical_key TEXT
  )`);
  addColumns(
    db,
    'map_nodes',
    'description TEXT',
    'execution_mode TEXT',
    'contract_json TEXT',
    'logical_key TEXT',
  );
  // A marker of older releases.
  if (hasColumn(db, 'map_nodes', 'start')) db.exec('ALTER TABLE map_nodes DROP COLUMN start');
  db.exec('CREATE INDEX IF NOT EXISTS idx_map_nodes_pipe ON map_nodes (pipeline_id)');

  db.exec(`CREATE TABLE IF NOT EXISTS map_mounts (
    id TEXT PRIMARY KEY,
    node_id TEXT NOT NULL,
    item_type TEXT NOT NULL,
    item_id TEXT NOT NULL,
    alias TEXT,
    config_json TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT,
    UNIQUE (node_id, item_type, item_id)
  )`);
  addColumns(db, 'map_mounts', 'config_json TEXT', 'logical_key TEXT');
  db.exec('CREATE INDEX IF NOT EXISTS idx_map_mounts_node ON map_mounts (node_id)');
  // Triggers that the workbench has made itself could once be added to nodes. Of those that are gone only the name is left.
  db.prepare(
    `DELETE FROM map_mounts WHERE item_type = 'hook' AND (
      item_id IN (SELECT id FROM hooks WHERE origin LIKE 'auto:%' OR origin LIKE 'suggested:%')
      OR item_id NOT IN (SELECT id FROM hooks) AND (alias LIKE ? OR alias LIKE ?))`,
  ).run(ROWS_WATCHED.write({ table: '%', field: '%', state: '%' }), TABLE_WATCHED.write({ table: '%' }));

  db.exec(`CREATE TABLE IF NOT EXISTS map_links (
    id TEXT PRIMARY KEY,
    from_node_id TEXT NOT NULL,
    to_node_id TEXT NOT NULL,
    label TEXT,
    kind TEXT DEFAULT 'ref',
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT
  )`);
  addColumns(db, 'map_links', 'logical_key TEXT');

  db.exec(`CREATE TABLE IF NOT EXISTS map_data_refs (
    id TEXT PRIMARY KEY,
    business_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    ref_id TEXT NOT NULL,
    alias TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    logical_key TEXT,
    UNIQUE (business_id, kind, ref_id)
  )`);
  db.exec('CREATE INDEX IF NOT EXISTS idx_map_data_refs_biz ON map_data_refs (business_id)');
  addColumns(db, 'map_data_refs', 'logical_key TEXT');

  db.exec(`CREATE TABLE IF NOT EXISTS map_node_knowledge (
    node_id TEXT NOT NULL,
    data_ref_id TEXT NOT NULL,
    mode TEXT NOT NULL CHECK (mode IN ('required', 'on_demand')),
    query TEXT,
    sort INTEGER DEFAULT 0,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP,
    PRIMARY KEY (node_id, data_ref_id)
  )`);
  db.exec('CREATE INDEX IF NOT EXISTS idx_map_node_knowledge_ref ON map_node_knowledge (data_ref_id)');

  db.exec(`CREATE TABLE IF NOT EXISTS map_execution_knowledge_calls (
    id TEXT PRIMARY KEY,
    execution_id TEXT NOT NULL,
    caller TEXT NOT NULL,
    data_ref_id TEXT,
    query TEXT,
    status TEXT NOT NULL,
    error TEXT,
    sources_json TEXT,
    created_at DATETIME DEFAULT CURRENT_TIMESTAMP
  )`);
  db.exec(`CREATE INDEX IF NOT EXISTS idx_map_knowledge_calls_execution
    ON map_execution_knowledge_calls (execution_id, created_at)`);
}
