export default {
  compactAgentBusy: 'The agent is still working. Wait for it to finish before compacting the context.',
  notKept:
    'The message could not be stored, so it was not sent. Please free some disk space and try again. ({reason})',
  agentDeleted: 'This agent has been deleted.',
};
