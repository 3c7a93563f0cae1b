/*
 * Writes the block of text that tells an agent where its step runs: the business, pipeline and
 * node, the neighbours, the tables with their fields, and the contract with the rows that match
 * it. describeNode picks the node and catches errors; the functions below it each return text or
 * lines that describe puts together. Names go through quotable before they are set in brackets.
 * The exact wording is what agents read and what the tests compare.
 */
import type { NodeContext, NodeContract } from '../../../shared/records/map.ts';
import type { BusinessTable, TableField } from '../../../shared/records/tables.ts';
import { branchStates, findState, mainPathStates } from '../../../shared/rules/tables/tableStates.ts';
import { oneLine, quotable } from '../../../shared/rules/text/oneLine.ts';
import { findInState, getTable, listRows, listTables } from '../mapTableGateway/index.ts';
import { getContract, nodeContext } from '../nodes.ts';

/**
 * Limits the row ids listed for an input; the count beside them still covers all matching rows.
 */
const MAX_CANDIDATES = 5;

/** Where a step runs and what it finds there, as its agent reads it: the first of the nodes that there is. */
export function describeNode(nodeIds: (string | null | undefined)[]): string {
  // An error while building the text is logged and gives an empty string, so the caller gets no
  // exception from it.
  try {
    // Empty ids and ids without a context are passed over, so a caller can list several candidates
    // in order of preference.
    for (const nodeId of nodeIds) {
      const context = nodeId ? nodeContext(nodeId) : null;
      if (context) return describe(context);
    }
  } catch (error) {
    console.error('[Workflow] 构造节点运行环境块失败:', (error as Error).message);
  }
  return '';
}

function describe({ node, upstream, downstream }: NodeContext): string {
  const names = (list: string[], none: string) => list.map(quotable).join('、') || none;
  const tables = listTables(node.id);
  const lines = [
    `位置：业务「${quotable(node.business_name)}」→ 链路「${quotable(node.pipeline_name)}」→ 节点「${quotable(node.name)}」（node_id=${node.id}）`,
    node.business_description && `业务说明：${node.business_description}`,
    node.pipeline_description && `链路说明：${node.pipeline_description}`,
    node.description && `本环节职责：${node.description}`,
    `上游节点：${names(upstream, '无（本节点是链路起点）')}；下游节点：${names(downstream, '无（本节点是链路终点）')}`,
    tables.length > 0
      ? `本节点业务表（用 list_table_rows / add_table_row 等工具直接读写，table_id 如下）：\n${tables.map(describeTable).join('\n')}`
      : '本节点暂无业务表（需要时可用 create_table 建表）',
    ...describeContract(getContract(node.id)),
  ];
  // Descriptions that are null or empty leave a falsy entry, which is filtered out here so that no
  // blank bullet appears.
  const text = lines.filter(Boolean).map(line => `- ${line}\n`);
  return `\n---\n\n【运行环境】本次执行挂载在业务孪生节点上：\n${text.join('')}`;
}

function describeTable({ id, name, row_count: rows, fields }: BusinessTable): string {
  // Agents write fields and states by their names, of which nothing is cut.
  const known = oneLine(fields.map(describeField).join('、'), Number.POSITIVE_INFINITY);
  return `  · 「${quotable(name)}」table_id=${id}（${rows} 行）字段：${known}`;
}

function describeField(field: TableField): string {
  // A select without options has no states to show and is written like any other field, as in
  // State(select).
  if (field.type !== 'select' || !field.options?.length) return `${field.name}(${field.type})`;
  // States on the main path are joined with arrows and the branches follow in brackets. The
  // options new, back (a branch) and written (an end) give new→written（终）（分支:back）.
  const path = mainPathStates(field).map(({ value, terminal }) => value + (terminal ? '（终）' : ''));
  const branches = branchStates(field).map(({ value }) => value);
  const aside = branches.length > 0 ? `（分支:${branches.join('/')}）` : '';
  return `${field.name}(select:${path.join('→')}${aside})`;
}

/**
 * Contract entries whose table can't be found are left out. Inputs come before outputs, all on one
 * line.
 */
function describeContract({ consumes, produces }: NodeContract): string[] {
  const inputs = consumes.flatMap(({ tableId, state }) => {
    const table = getTable(tableId);
    return table ? [describeInput(table, state)] : [];
  });
  const outputs = produces.flatMap(({ tableId }) => {
    const table = getTable(tableId);
    return table ? [`产出写入「${quotable(table.name)}」（table_id=${tableId}）`] : [];
  });
  const lines = [...inputs, ...outputs];
  return [
    ...(lines.length > 0 ? [`本节点契约：${lines.join('；')}`] : []),
    ...(consumes.length > 0
      ? [
          '契约输入提示：优先处理上述候选行；没有匹配行时，不要把其他状态的行悄悄当作契约输入。任务不依赖该输入可继续，否则说明缺少什么。',
        ]
      : []),
  ];
}

/** What is the state of a row here is a rule of its own: the first field that knows the one agreed on. */
function describeInput(table: BusinessTable, state?: string): string {
  // Without a state in the contract, any row of the table counts as input.
  const which = state ? `中状态为「${quotable(state)}」的行` : '的行';
  const base = `消费「${quotable(table.name)}」${which}（table_id=${table.id}，来自上游交接）`;
  const field = table.fields.find(each => each.type === 'select' && findState(each, state));
  // An agreed state that no select field knows ends here, without a count, since there is no field
  // to search in.
  if (state && !field) return `${base}；当前未找到包含该状态的单选字段，请核对契约`;
  // With a state, both the count and the rows come from the search in that field. Without one, the
  // count is that of the whole table and the rows are just the first few.
  const { count, rows } =
    state !== undefined && field
      ? findInState(table, field, state, MAX_CANDIDATES)
      : { count: table.row_count, rows: listRows(table.id, { limit: MAX_CANDIDATES }) };
  const ids = rows.map(({ id }) => `row_id=${id}`);
  // For one row in the state written, this ends in 当前 1 行符合 followed by its row_id; with no rows
  // the list of candidates is omitted.
  return `${base}；当前 ${count} 行符合${ids.length > 0 ? `，候选：${ids.join('、')}` : ''}`;
}
