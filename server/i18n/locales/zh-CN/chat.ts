export default {
  compactAgentBusy: 'Agent 正在执行任务，请等待完成后再压缩上下文',
};
