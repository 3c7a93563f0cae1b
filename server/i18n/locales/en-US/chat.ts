export default {
  compactAgentBusy: 'The agent is still working. Wait for it to finish before compacting the context.',
  notKept:
    'The message could not be stored, so it was not sent. Please free some disk space and try again. ({reason})',
  noReview:
    'The model has not come to a result. Please send the message again; the agent will go on from its last one.',
  elementOf: '{label}, in: {record}',
  agentDeleted: 'This agent has been deleted.',
};
