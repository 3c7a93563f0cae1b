export default {
  compactAgentBusy: 'The agent is still working. Wait for it to finish before compacting the context.',
};
