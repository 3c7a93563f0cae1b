import type { BusinessTable } from '../../../shared/records/tables.ts';
import {
  ROWS_ARRIVED,
  ROWS_WAIT,
  ROWS_WATCHED,
  TABLE_WATCHED,
} from '../../../shared/rules/messages/agentPrompts.ts';
import { oneLine, quotable } from '../../../shared/rules/text/oneLine.ts';
import type { WiringKind } from '../../../shared/rules/triggers.ts';
import type { WiringSpec } from './spec.ts';

/** In characters: a longer state is looked up, as it would fill the prompt with words of whoever has made the table. */
const LONGEST_STATE = 200;
/** All names together have to fit into the description of a trigger. */
const shortName = (name: string): string => oneLine(quotable(name), 50);

/** How the user knows the trigger. */
export function describeWiring({ name }: BusinessTable, spec: WiringSpec): string {
  return spec
    ? ROWS_WATCHED.write({
        table: shortName(name),
        field: shortName(spec.field.name),
        state: shortName(spec.state),
      })
    : TABLE_WATCHED.write({ table: quotable(name) });
}

interface Place {
  kind: WiringKind;
  table: BusinessTable;
  /** The names of the agent's node and of the one that the table was made at. */
  node: string;
  upstream: string;
}

/** What an agent is told when a table of its node, or one that it takes rows from, has work for it. */
export function wiringInstruction({ kind, table, node, upstream }: Place, spec: WiringSpec): string {
  const place = {
    table: quotable(table.name),
    node: quotable(node),
    upstream: quotable(upstream),
    task: taskOf(table, spec),
  };
  return kind === 'suggested' ? ROWS_ARRIVED.write(place) : ROWS_WAIT.write(place);
}

function taskOf(table: BusinessTable, spec: WiringSpec): string {
  if (!spec) {
    return `这张表未能唯一确定领取字段和状态，因此本次是兼容的整表通知。查看下方[触发事件]负载与表内容，按你的职责判断；无事可做则静默结束。`;
  }
  const { field, state, claimState } = spec;
  const condition = `领取条件是「${quotable(field.name)}」刚变成「${quotable(state)}」。不要只处理触发事件里的那一行：唤醒后先领取当前所有符合条件的行，再逐行处理；5 分钟内后续行不一定再次唤醒你。`;
  const exact =
    state.length > LONGEST_STATE ? '该选项的完整原文（用 list_node_tables 查看）' : JSON.stringify(state);
  const from = `table_id=${table.id}、field_id=${field.id}、from_state=${exact}`;
  return `${condition}调用 claim_table_rows，参数 ${from}${
    claimState
      ? `、to_state=${JSON.stringify(claimState)}。该工具会原子领取全部待处理行并改为处理中；返回多少行就处理多少行，重复领取为空时不要重复处理。`
      : `，不要填写 to_state。该工具会原子领取全部待处理行，在你本回合结束前别人领不到；行的状态保持「${quotable(state)}」不变。返回多少行就处理多少行：每完成一行，立即用 update_table_row 把「${quotable(field.name)}」改成它实际到达的状态；没有完成的行不要改状态。看不到已领取的行时再次领取：unfinished 列出本回合尚未完成的行；什么都没有时不要重复处理。`
  }`;
}
