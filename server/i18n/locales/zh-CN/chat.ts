export default {
  compactAgentBusy: 'Agent 正在执行任务，请等待完成后再压缩上下文',
  notKept: '消息无法保存，因此未发送。请检查磁盘空间后重试。（{reason}）',
  agentDeleted: '该 Agent 已被删除。',
};
