import type { BusinessTable } from '../../../shared/records/tables.ts';
import type { WiringKind, WiringSpec } from './spec.ts';

/** How the user knows the trigger. */
export function describeWiring({ name }: BusinessTable, spec: WiringSpec): string {
  return spec
    ? `表《${name}》的「${spec.field.name}」变成「${spec.state}」时处理`
    : `订阅表《${name}》的行变更`;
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
  const source =
    kind === 'suggested'
      ? `上游节点《${upstream}》的表《${table.name}》有行到达与你的节点《${node}》约定的交接状态。`
      : `你值守的节点《${node}》里的表《${table.name}》有待处理行。`;
  if (!spec) {
    return `${source}这张表未能唯一确定领取字段和状态，因此本次是兼容的整表通知。查看下方[触发事件]负载与表内容，按你的职责判断；无事可做则静默结束。`;
  }
  const { field, state, claimState } = spec;
  const condition = `领取条件是「${field.name}」刚变成「${state}」。不要只处理触发事件里的那一行：唤醒后先领取当前所有符合条件的行，再逐行处理；5 分钟内后续行不一定再次唤醒你。`;
  const from = `table_id=${table.id}、field_id=${field.id}、from_state=${JSON.stringify(state)}`;
  return `${source}${condition}${
    claimState
      ? `调用 claim_table_rows，参数 ${from}、to_state=${JSON.stringify(claimState)}。该工具会原子领取全部待处理行并改为处理中；返回多少行就处理多少行，重复领取为空时不要重复处理。`
      : `优先调用 claim_table_rows 原子领取全部待处理行（${from}），to_state 只能选择该字段已声明且符合“处理中”语义的选项，不要编造状态；返回为空就不要重复处理。仅当表中没有任何可表示“处理中”的已声明选项时，才用 list_table_rows 按 ${JSON.stringify({ [field.id]: state })} 扫描全部待处理行，并在处理前复核状态，避免与其他执行者重复处理。`
  }`;
}
