export default {
  compactAgentBusy: 'Agent 正在执行任务，请等待完成后再压缩上下文',
  notKept: '消息无法保存，因此未发送。请检查磁盘空间后重试。（{reason}）',
  noReview: '模型一直没有提交可接受的结果。请重新发送消息，将沿用上一次回顾的结果继续。',
  elementOf: '{label}，位于：{record}',
  agentDeleted: '该 Agent 已被删除。',
};
