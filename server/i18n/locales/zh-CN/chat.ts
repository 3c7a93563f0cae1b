/**
 * Holds the Chinese notices that a chat shows when it cannot go on: a busy or deleted agent, a
 * full context window, a message that could not be stored, or two agents writing to each other
 * without the user.
 */
export default {
  compactAgentBusy: 'Agent 正在执行任务，请等待完成后再压缩上下文',
  windowFull: '当前对话上下文超出模型限制（约 {limit} tokens）。请用 /clear 清空上下文，或缩短输入内容。',
  promptTooLarge:
    '任务及其必需内容超出模型限制（约 {limit} tokens）。请缩短其中的文字，或改用上下文更大的模型。',
  knowledgeLost: '必带知识在上下文裁剪后无法完整保留，已停止执行',
  notKept: '消息无法保存，因此未发送。请检查磁盘空间后重试。（{reason}）',
  noReview: '模型一直没有提交可接受的结果。请重新发送消息，将沿用上一次回顾的结果继续。',
  elementOf: '{label}，位于：{record}',
  exchangeStopped:
    '「{sender}」和「{receiver}」已经互发了 {count} 条消息，其间你没有新的指示，所以先停下了。想让它们继续，给其中一位发条消息即可。',
  agentDeleted: '该 Agent 已被删除。',
};
