/*
 * Finds what refers to a table: contracts of nodes, configurations of hooks, and relation fields.
 * The first two keep the id inside JSON, so SQL narrows them down by text and the parsed record
 * then decides; relation fields have a column for it and need no second look.
 */
import type { NodeContract } from '../../shared/records/map.ts';
import type { TableReferences } from '../../shared/records/tables.ts';
import { queryAll } from '../db.ts';
import { readRecord } from '../jsonColumns.ts';

const KINDS = ['consumes', 'produces'] as const;

/** All that names a table. Texts that hold its id are read before they count; damaged ones name nothing. */
export function tableRefs(id: string): TableReferences {
  // With its quotes, the id matches only as a whole JSON string, not as part of a longer one.
  const holdsId = [`"${id}"`];
  const nodes = queryAll<{ nodeId: string; nodeName: string; json: string }>(
    `SELECT id AS nodeId, name AS nodeName, contract_json AS json FROM map_nodes WHERE instr(contract_json, ?)`,
    holdsId,
  );
  const hooks = queryAll<{ id: string; agentId: string; origin: string; json: string }>(
    'SELECT id, agent_id AS agentId, origin, config_json AS json FROM hooks WHERE instr(config_json, ?)',
    holdsId,
  );
  return {
    contracts: nodes.flatMap(({ json, ...node }) => {
      const contract = readRecord<Partial<NodeContract>>(json);
      // The id may stand elsewhere in the contract, and then no kind is left and the node is
      // dropped. A table that is only produced gives `['produces']`.
      const kinds = KINDS.filter(kind => namesTable(contract?.[kind], id));
      return kinds.length > 0 ? [{ ...node, kinds }] : [];
    }),
    hooks: hooks.flatMap(({ json, ...hook }) => {
      const config = readRecord<{ filters?: { tableId?: unknown } }>(json);
      return config?.filters?.tableId === id ? [hook] : [];
    }),
    relationFields: queryAll(
      `SELECT field.id, field.name, field.table_id, owner.name AS table_name, owner.node_id
        FROM map_table_fields AS field JOIN map_tables AS owner ON owner.id = field.table_id
        WHERE field.type = 'relation' AND field.ref_table_id = ?`,
      [id],
    ),
  };
}

/**
 * Parsed JSON may have any shape, so neither a list nor an object as its entry is taken for
 * granted.
 */
const namesTable = (entries: unknown, id: string): boolean =>
  Array.isArray(entries) && entries.some(entry => entry?.tableId === id);
