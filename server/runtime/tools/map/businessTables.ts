/*
 * Gives an agent the tools that shape business tables and their fields, and spreads in those for
 * rows from tableRowTools. A call turns loosely typed arguments into checked ids and field
 * specifications, then hands the change to the table service under the agent's actor name. The
 * tools that write here turn away ids of the team kind first. A change to a field reads it before
 * the write, so that describeLostStates can compare its former options with those stored
 * afterwards. Refusals are thrown as ToolRefusal inside attempt, which has the label of the failed
 * action.
 */
import { getField } from '../../../models/mapTables/fields.ts';
import { isRecord } from '../../../shared/isRecord.ts';
import type { BusinessTable, TableField } from '../../../shared/records/tables.ts';
import { findState } from '../../../shared/rules/tables/tableStates.ts';
import { isTeamId } from '../../../shared/rules/tables/teamId.ts';
import { isFeatureOn } from '../../../storage/settings/index.ts';
import {
  attempt,
  FLAG,
  parameters,
  TEXT,
  type ToolFamily,
  ToolRefusal,
  textOf,
  withFlags,
  yesOrNo,
} from '../definition.ts';
import { isListOf, jsonOf } from '../jsonArguments.ts';
import { show, wiringErrors } from './answers.ts';
import { requireNode } from './businessMap.ts';
import { describeLostStates } from './lostStates.ts';
import { tableIn, tableRowTools } from './tableRows.ts';
import type { TableService } from './types.ts';

type Arguments = Record<string, unknown>;

const OPTIONS = {
  ...TEXT,
  description: 'JSON array of select options; strings or {value, meaning?, branch?, terminal?}',
};

const FIELD_CHANGE = parameters({ field_id: TEXT }, { name: TEXT, options_json: TEXT, required: FLAG });

/** The tables in which a business keeps what it works on; agents and the user share them. */
export const businessTableTools: ToolFamily = ({ agentId, tables, map }) => {
  const actor = `agent:${agentId}`;
  return {
    list_node_tables: {
      description: 'List the business tables (业务表) of a map node with their fields and row counts.',
      parameters: parameters({ node_id: TEXT }),
      execute: ({ node_id }) =>
        attempt('Error listing tables', () => {
          const nodeId = textOf(node_id);
          const found = tables.listTables(nodeId);
          // requireNode is asked only about an id for which the map service has no context, so a
          // node that the service knows gets its listing or "No tables" without that second check.
          if (!map.nodeContext(nodeId)) requireNode(nodeId);
          return found.length > 0 ? show(found.map(describeTable)) : 'No tables on this node.';
        }),
    },

    create_table: {
      description:
        'Create a business table on a map node. Fields: {name, type: text|number|select|date|file|relation, options? (select), ref_table_id? (relation), required?}. Select options are states: their order is the main path (主路径), branch=true marks exceptions (退回/废弃), terminal=true marks ends.',
      parameters: parameters({
        node_id: TEXT,
        name: TEXT,
        fields_json: { ...TEXT, description: 'JSON array of field specifications' },
      }),
      execute: args =>
        attempt('Error creating table', () => {
          // The name is trimmed before it is tested, so one of nothing but blanks is refused like
          // an empty one.
          const [nodeId, name] = [textOf(args.node_id), textOf(args.name).trim()];
          refuseTeam('node', nodeId);
          if (!name) throw new ToolRefusal('name required');
          const fields = jsonOf(args, 'fields_json', isListOf(isRecord), 'a non-empty JSON array');
          // The optional chaining covers an argument that was left out, the length an empty list;
          // a table can't be created here without fields.
          if (!fields?.length) throw new ToolRefusal('fields_json must be a non-empty JSON array');
          const { id, wiring } = tables.createTable({ nodeId, name, fields: fields.map(specOf) }, actor);
          // The table has its id by now, so what wiringErrors makes of the wiring is added to the
          // answer instead of thrown.
          return `Table '${name}' created with id: ${id}${wiringErrors(wiring)}`;
        }),
    },

    add_table_field: {
      description: 'Add a field to a business table, as in create_table.',
      parameters: parameters(
        { table_id: TEXT, name: TEXT },
        { type: TEXT, options_json: OPTIONS, ref_table_id: TEXT, required: FLAG },
      ),
      execute: args =>
        attempt('Error adding table field', () => {
          const tableId = existingTable(tables, args);
          // specOf reads "options" and knows nothing of options_json, so the parsed list is put
          // under that name and replaces whatever args had there.
          const options = optionsOf(args);
          const id = tables.addField(tableId, specOf({ ...args, options }), actor);
          return `Field '${textOf(args.name).trim()}' created with id: ${id}`;
        }),
    },

    update_table_field: {
      description:
        "Change a field's name, select options or required flag. Field type and relation target are immutable. options_json, as in add_table_field, replaces all options and leaves the rows as they are.",
      parameters: FIELD_CHANGE,
      execute: args =>
        attempt('Error updating table field', () => {
          const field = existingField(args);
          // null counts as left out, while false is a value: {name: null, required: false} changes
          // the flag and leaves the name alone.
          const [name, required] = [args.name ?? undefined, args.required ?? undefined];
          // One that is only named stays as it is, with what it means and where it leads.
          const options = optionsOf(args)?.map(given => findState(field, given) ?? given);
          // An empty list of options is a change too; the call is refused only if all three are
          // undefined.
          if ([name, options, required].every(value => value === undefined)) {
            throw new ToolRefusal('provide name, options_json, and/or required.');
          }
          if (name !== undefined && !textOf(name).trim()) throw new ToolRefusal('field name required.');
          tables.updateField(field.id, { name, options, required }, actor);
          // field is still the record read before the update. It must not be read again here, or
          // no state would appear as lost.
          return `Field ${field.id} updated.${describeLostStates(field)}`;
        }),
    },

    delete_table_field: {
      description: 'Delete a field; its values in the rows become inaccessible.',
      parameters: parameters({ field_id: TEXT }),
      execute: args =>
        attempt('Error deleting table field', () => {
          const field = existingField(args);
          tables.deleteField(field.id, actor);
          // The field can't be found any more, so its former states all count as lost: nodes that
          // wait for them are named, but no rows are counted.
          return `Field ${field.id} deleted.${describeLostStates(field)}`;
        }),
    },

    delete_table: {
      description:
        'Delete a business table with all its rows. Blocked while node contracts, table hooks, or relation fields reference it.',
      parameters: parameters({ table_id: TEXT }),
      execute: args =>
        attempt('Error deleting table', () => {
          const id = existingTable(tables, args);
          // References are not looked up here: where they block the deletion, deleteTable has to
          // throw, and attempt reports it.
          tables.deleteTable(id, actor);
          return `Table ${id} deleted.`;
        }),
    },

    ...tableRowTools(tables, agentId),
  };
};

businessTableTools.isOfUse = () => isFeatureOn('businessMap');
businessTableTools.isNeeded = ({ nodeId }) => Boolean(nodeId);

/**
 * Ids stay beside the names because the other tools address tables and fields by id.
 */
const describeTable = ({ id, name, row_count, fields }: BusinessTable) => ({
  id,
  name,
  row_count,
  fields: fields.map(field => ({
    id: field.id,
    name: field.name,
    type: field.type,
    options: field.options,
    ref_table_id: field.ref_table_id,
    required: field.required,
  })),
});

/**
 * Models write the names of arguments in one way, and the map those of members in another. What only one type of field has
 * says which it is.
 */
function specOf({ name, type, options, ref_table_id, refTableId = ref_table_id, required }: Arguments) {
  // Used only where no type is given. {name: "Stage", options: ["new"]} becomes a select, {name:
  // "Order", ref_table_id: "t1"} a relation; with neither, the type stays undefined for the
  // service to judge. Options win over a reference, and an empty list still means select.
  const meant = options ? 'select' : refTableId ? 'relation' : undefined;
  return {
    name,
    type: type || meant,
    options: Array.isArray(options) ? options.map(withOptionFlags) : options,
    refTableId,
    required: yesOrNo(required),
  };
}

/**
 * In add_table_field options pass through this twice, in optionsOf and again in specOf, so it has
 * to accept its own results.
 */
const withOptionFlags = withFlags('branch', 'terminal');

/**
 * Gives undefined where options_json is left out, which lets update_table_field tell "leave the
 * options" from "replace them".
 */
const optionsOf = (args: Arguments) =>
  jsonOf(args, 'options_json', (value): value is unknown[] => Array.isArray(value), 'a JSON array')?.map(
    withOptionFlags,
  );

/**
 * Judges by kind and id alone, so it can run before the lookup: a team id gets this message rather
 * than "not found".
 */
function refuseTeam(kind: 'node' | 'table' | 'field', id: string): void {
  if (!isTeamId(kind, id)) return;
  throw new ToolRefusal('Team twin shells are read-only; ask the author to publish a new shell release.');
}

/**
 * getTable is taken off the service and called without it, so it must not depend on "this".
 */
function existingTable({ getTable }: TableService, { table_id }: Arguments): string {
  const id = textOf(table_id);
  refuseTeam('table', id);
  return tableIn(getTable, id).id;
}

/**
 * The returned record also serves its callers as the state of the field before their change.
 */
function existingField({ field_id }: Arguments): TableField {
  const id = textOf(field_id);
  refuseTeam('field', id);
  const field = getField(id);
  if (!field) throw new ToolRefusal(`Field ${id} not found.`);
  return field;
}
