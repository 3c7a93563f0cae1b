/**
 * Reports in Chinese which rows of a table were left unfinished by an interruption or a failed
 * batch, and how to take them up again. In the texts with {rows} the list begins on a line of its
 * own.
 */
export default {
  rowsLeft:
    '工作中断：表《{table}》仍有 {count} 行停在「{state}」，但没有人在处理。把它们移回原状态即可重新处理。',
  rowsFree:
    '工作中断：表《{table}》还有 {count} 行没有完成，它们仍在「{state}」等待。你可以让 Agent 继续；值守的 Agent 会自己接着处理，最迟在下一行到达时。',
  rowsUndone:
    'Agent 领取了表《{table}》的 {count} 行，但它们都还停在「{state}」。如果工作已经完成，请把它们改到下一个状态；否则可以让 Agent 继续；下一行到达这里时，值守的 Agent 也会处理它们。',
  batchBroken:
    '表《{table}》的批量驱动因后端重启而中断。工作《{job}》还没有为这些行完成，如仍需要，请选中它们重新驱动：\n{rows}',
  rowInWork: '中断时正在处理',
  batchStopped:
    '表《{table}》的批量驱动已停止。工作《{job}》还没有为这些行完成，如仍需要，请选中它们重新驱动：\n{rows}',
  batchFailed: '表《{table}》的批量驱动中，工作《{job}》在这些行上失败：\n{rows}',
};
