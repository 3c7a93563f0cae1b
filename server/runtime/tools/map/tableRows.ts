/*
 * Builds the tools with which an agent lists, adds, changes, claims, deletes and moves on rows,
 * counts them, or starts a workflow over them. JSON arguments are parsed and checked before the
 * table service gets them, and namingFields adds the known field ids to errors about unknown
 * fields or states. The result of a write goes through withNotes, which makes it an answer or a
 * failure. Claims belong to the task of the turn, and updates and transitions ask under that same
 * task whether the row has been overtaken before they write.
 */
import { isRecord } from '../../../shared/isRecord.ts';
import { parseExactly } from '../../../shared/longNumbers.ts';
import type { BusinessTable, TableRow } from '../../../shared/records/tables.ts';
import { losesDigits } from '../../../shared/rules/tables/fieldValues.ts';
import { isTeamId } from '../../../shared/rules/tables/teamId.ts';
import type { TurnMeta } from '../../session/types.ts';
import { attempt, type BuiltinTool, NUMBER, parameters, TEXT, ToolRefusal, textOf } from '../definition.ts';
import { isTextRecord, jsonOf } from '../jsonArguments.ts';
import { show } from './answers.ts';
import { describeClaim } from './claimed.ts';
import { describeUnknownStates, namingFields } from './knownFields.ts';
import type { RowWrite, TableService } from './types.ts';

type Arguments = Record<string, unknown>;

const VALUES = { ...TEXT, description: 'JSON object {fieldId: value}' };
const DEFAULT_LIMIT = 100;

/** What an agent does with the rows of business tables. */
export function tableRowTools(tables: TableService, agentId: string): Record<string, BuiltinTool> {
  const actor = `agent:${agentId}`;
  /** The user may have cancelled an order while its agent was still at work. */
  const refuseOvertaken = (rowId: string, values: Arguments, toolMeta?: TurnMeta) => {
    const taskId = taskOf(toolMeta);
    // Without a task there is no claim to compare with, so the write goes ahead. The new values go
    // along because the service judges the row together with the change that is meant.
    if (!taskId || !tables.isOvertaken(rowId, values, { taskId, actor })) return;
    throw new ToolRefusal(
      `Row ${rowId} was not changed: somebody else has changed its state since you claimed it. Read it again, and respect that; repeat this call only if it is still right.`,
    );
  };
  return {
    list_table_rows: {
      description:
        'List rows, oldest first; filters match exactly. For the next page add the number of returned rows to offset. Leave rows alone that are worked_on_by another agent.',
      parameters: parameters(
        { table_id: TEXT },
        {
          filters_json: VALUES,
          limit: { ...NUMBER, description: 'Default 100, at most 500' },
          offset: { ...NUMBER, description: 'Matching rows to skip' },
        },
      ),
      execute: args =>
        attempt('Error listing rows', async () => {
          // A limit of 0 is replaced as well and gives 100 rows; an offset of 0 stays 0.
          const [limit, offset] = [numberOf(args.limit, DEFAULT_LIMIT), numberOf(args.offset, 0)];
          // The table has to be found before the filters are read, since filtersOf needs the types
          // of its fields.
          const table = tableIn(tables.getTable, args.table_id);
          const filters = filtersOf(args, table);
          const { id } = table;
          const rows = await namingFields(table, () => tables.listRows(id, { filters, limit, offset }));
          // A filter on a state that doesn't exist matches nothing, so the answer says so;
          // otherwise the agent would take the list for finished.
          if (rows.length === 0) return `No rows found.${describeUnknownStates(table, filters)}`;
          // Rows that have no entry here get undefined for worked_on_by.
          const workers = tables.workersOf(rows.map(({ id }) => id));
          return show(
            rows.map(({ id, values, updated_by, updated_at }) => ({
              id,
              values,
              updated_by,
              updated_at,
              worked_on_by: workers[id],
            })),
          );
        }),
    },

    add_table_row: {
      description: 'Add a row; values must fit the field types.',
      parameters: parameters({ table_id: TEXT, values_json: VALUES }),
      execute: args =>
        attempt('Error adding row', async () => {
          const values = writtenValues(args, 'values_json');
          const tableId = textOf(args.table_id);
          // namingFields accepts a table that wasn't found and then passes the service's error on
          // unchanged. Apart from the id, the result is kept whole for withNotes.
          const { id, ...written } = await namingFields(tables.getTable(tableId), () =>
            tables.createRow(tableId, values, actor),
          );
          return withNotes(`Row created with id: ${id}`, written);
        }),
    },

    update_table_row: {
      description: 'Change some values of a row; null clears a field.',
      parameters: parameters({ row_id: TEXT, values_json: VALUES }),
      execute: (args, { toolMeta }) =>
        attempt('Error updating row', async () => {
          // The row is read first for its table, whose fields namingFields needs to explain a
          // refusal.
          const { id, table_id } = existingRow(tables, args);
          const values = writtenValues(args, 'values_json');
          // Has to stand before updateRow: afterwards the other's change of state would be
          // overwritten already.
          refuseOvertaken(id, values, toolMeta);
          const written = await namingFields(tables.getTable(table_id), () =>
            tables.updateRow(id, values, actor),
          );
          return withNotes(`Row ${id} updated.`, written);
        }),
    },

    claim_table_rows: {
      description:
        'Atomically claim ALL rows at from_state for your turn: nobody else gets them until it ends. For table hooks: process every returned row, not only that of the event, and claim again until nothing is left. Rows keep their state until you change it, each when its work is done; to_state moves them at once, and may only mean "somebody works on it". Never invent a state.',
      parameters: parameters(
        {
          table_id: TEXT,
          field_id: { ...TEXT, description: 'The select field that holds the state' },
          from_state: TEXT,
        },
        { to_state: TEXT },
      ),
      execute: (args, { toolMeta }) =>
        attempt('Error claiming rows', async () => {
          const tableId = textOf(args.table_id);
          // Checked before the service is called, so that no local claim is made on a team table.
          if (isTeamId('table', tableId)) {
            throw new ToolRefusal(
              'Team table execution requires an accepted execution claim; direct local row claiming is not allowed.',
            );
          }
          const [fieldId, fromState] = [textOf(args.field_id), textOf(args.from_state)];
          // An empty to_state counts as none: the rows keep their state, and describeClaim tells
          // the agent to move each on itself.
          const toState = textOf(args.to_state) || undefined;
          const taskId = taskOf(toolMeta);
          // A sub-agent claims under the task of its caller but with its own agent id. Without a
          // task the claim is tied to no turn.
          const turn = taskId ? { taskId, agentId } : null;
          const claim = await namingFields(tables.getTable(tableId), () =>
            tables.claimRows(tableId, { fieldId, fromState, toState }, actor, turn),
          );
          // Only a sub-agent has a parent task. describeClaim then leaves out the list of
          // unfinished rows, which may belong to the caller.
          const isHelper = Boolean(toolMeta?.parentTaskId);
          return show(describeClaim(claim, { fromState, toState, isHelper }));
        }),
    },

    delete_table_row: {
      description: 'Delete a row.',
      parameters: parameters({ row_id: TEXT }),
      execute: args =>
        attempt('Error deleting row', async () => {
          const { id } = existingRow(tables, args);
          // A deletion can meet a conflict too, in which case withNotes throws and "deleted" is
          // not reported.
          return withNotes(`Row ${id} deleted.`, await tables.deleteRow(id, actor));
        }),
    },

    transition_table_row: {
      description:
        'Move a row on and create the row that follows from it in another table, both or neither (打包迁移动作). A relation back to the source row is filled in.',
      parameters: parameters(
        { row_id: TEXT, set_json: VALUES },
        { spawn_json: { ...TEXT, description: 'JSON object {table_id, values: {fieldId: value}}' } },
      ),
      execute: (args, { toolMeta }) =>
        attempt('Error in transition', async () => {
          const id = textOf(args.row_id);
          const set = writtenValues(args, 'set_json');
          const spawn = valuesOf(args, 'spawn_json');
          // Refused before anything is written, as the source row must not move on without its
          // successor.
          if (spawn && !spawn.table_id) throw new ToolRefusal('spawn_json requires table_id');
          refuseOvertaken(id, set, toolMeta);
          // Missing values, or values that are no object, become an empty record, so the new row
          // is still asked for.
          const values = isRecord(spawn?.values) ? spawn.values : {};
          const target = spawn ? { tableId: textOf(spawn.table_id), values } : null;
          // The row's own table and that of the new row; either may be undefined if there is no
          // such row or no spawn, and the next step drops it.
          const both = [tables.getRow(id)?.table_id, target?.tableId];
          // An error may concern a field of either table, so the fields of both are offered: two
          // in the source and three in the target make a list of five.
          const fields = both.flatMap(tableId => (tableId && tables.getTable(tableId)?.fields) || []);
          const { spawnedId, ...written } = await namingFields({ fields }, () =>
            tables.transitionRow(id, { set, spawn: target }, actor),
          );
          const spawned = spawnedId ? `; spawned row: ${spawnedId}` : '';
          return withNotes(`Transition done on row ${id}${spawned}.`, written);
        }),
    },

    get_table_aggregate: {
      description: 'Count the rows of a table, in total and by state.',
      parameters: parameters({ table_id: TEXT }),
      // tableIn refuses an unknown table, which could otherwise look like one without rows.
      execute: ({ table_id }) =>
        attempt('Error aggregating', () => show(tables.aggregate(tableIn(tables.getTable, table_id).id))),
    },

    run_table_rows: {
      description:
        'Run a workflow once per row (按行批量驱动), one after another, at most 20. Returns on acceptance, not on completion, and writes nothing back to the rows: verify the outputs yourself.',
      parameters: parameters(
        {
          table_id: TEXT,
          job_id: TEXT,
          input_mapping_json: { ...TEXT, description: 'JSON object {jobInputKey: fieldId}' },
        },
        { filters_json: VALUES },
      ),
      execute: args =>
        attempt('Error starting batch', () => {
          // An unknown table is not refused at this point: filtersOf takes null and leaves the
          // filters as they were parsed.
          const filters = filtersOf(args, tables.getTable(textOf(args.table_id)));
          // Without a mapping the batch gets an empty one, so no job input is filled from a field.
          const inputMapping =
            jsonOf(args, 'input_mapping_json', isTextRecord, 'a JSON object {jobInputKey: fieldId}') ?? {};
          const batch = { jobId: textOf(args.job_id), filters, inputMapping, actor };
          // Returns once the batch is accepted; total is the number of rows it will run, not of
          // those done.
          const { batchId, total } = tables.startBatch(textOf(args.table_id), batch);
          return `Batch ${batchId} started: ${total} row(s) will run sequentially. Watch job progress events for status.`;
        }),
    },
  };
}

/** Where there is no such table, "no rows" would be taken for an answer. */
export function tableIn(getTable: TableService['getTable'], table_id: unknown): BusinessTable {
  // getTable is handed over as a bare function, so callers needn't pass the whole service.
  const table = getTable(textOf(table_id));
  if (!table) throw new ToolRefusal(`Table ${textOf(table_id)} not found.`);
  return table;
}

/** A sub-agent works in the turn of the one who has called it. */
const taskOf = (toolMeta?: TurnMeta) => toolMeta?.parentTaskId ?? toolMeta?.taskId;

/** What comes as an object has lost such digits already. */
const valuesOf = (args: Arguments, name: string): Arguments | undefined =>
  jsonOf(args, name, isRecord, 'a JSON object', typeof args[name] === 'string' ? parseExactly : undefined);

/** Number fields may still hold long numbers of earlier versions. */
function filtersOf(args: Arguments, table: BusinessTable | null): Arguments | undefined {
  const filters = valuesOf(args, 'filters_json');
  for (const { id, type } of table?.fields ?? []) {
    // Number(9007199254740993) gives 9007199254740992, the value that a number field would hold
    // after the same rounding; an exact match needs the filter in that form. Number fields without
    // a filter are tested too, so losesDigits must take undefined. The filters are changed in
    // place.
    if (type === 'number' && filters && losesDigits(filters[id])) filters[id] = Number(filters[id]);
  }
  return filters;
}

/** Left out, or under another name, they would be written as none, and the answer would be "updated". */
function writtenValues(args: Arguments, name: string): Arguments {
  const values = valuesOf(args, name);
  // Only missing values are refused; an empty object passes and is left to the service.
  if (!values) throw new ToolRefusal(`${name} required: a JSON object {fieldId: value}`);
  return values;
}

/** Nobody asks for no rows: that there are none would be taken for an answer. */
const numberOf = (value: unknown, fallback: number): number => Number(value || fallback);

/**
 * Stops a change to an unknown row here, with its id in the message, before the service is asked
 * to write.
 */
function existingRow({ getRow }: TableService, { row_id }: Arguments): TableRow {
  const id = textOf(row_id);
  const row = getRow(id);
  if (!row) throw new ToolRefusal(`Row ${id} not found.`);
  return row;
}

/**
 * A result without a syncStatus counts as synced, so a plain local write gives just the answer.
 */
function withNotes(answer: string, { warnings = [], syncStatus = 'synced', error }: RowWrite): string {
  // Thrown and not noted, because the change did not take place and the answer would claim that it
  // did. Any other status except "synced" means that the change is kept, so it becomes a note
  // under the answer.
  if (syncStatus === 'conflict') throw new Error(describeRefusal(error));
  const reason = error ? `（${error}）` : '';
  // Parts that don't apply are false and drop out before the lines are joined. With one warning
  // and a synced status two lines remain: the answer and the warning.
  return [
    answer,
    warnings.length > 0 && `契约提醒：${warnings.join('；')}。如非有意，请检查并修正。`,
    syncStatus !== 'synced' &&
      `团队同步状态：${syncStatus}${reason}；事实已保留在本机出站队列，不要重复创建业务记录。`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** A team's row may be changed by others at the same moment. Nothing of the change is left, so it can be made again. */
const describeRefusal = (code: unknown): string =>
  code === 'BASE_VERSION_CONFLICT'
    ? 'nothing was changed, as a colleague has just changed or deleted the same (BASE_VERSION_CONFLICT). Read the row again, then repeat your change if it is still right.'
    : `nothing was changed, as the company server has refused it (${code}).`;
