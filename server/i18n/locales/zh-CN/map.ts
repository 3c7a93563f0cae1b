export default {
  rowsLeft:
    '工作中断：表《{table}》仍有 {count} 行停在「{state}」，但没有人在处理。把它们移回原状态即可重新处理。',
};
