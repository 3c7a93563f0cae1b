/**
 * English texts for chats that can't go on: a context too large for the model, a message that
 * couldn't be stored, or agents stopped after writing only to each other. Callers give the numbers
 * and names as parameters; one left out would show as `{limit}` in the sentence. With label
 * 'Title' and record 'Row 3', `elementOf` reads 'Title, in: Row 3'.
 */
export default {
  compactAgentBusy: 'The agent is still working. Wait for it to finish before compacting the context.',
  windowFull:
    'The conversation does not fit into the window of the model (about {limit} tokens). Clear it with /clear, write less, or choose a model with a larger window.',
  promptTooLarge:
    'The task with all that belongs to it does not fit into the window of the model (about {limit} tokens). Shorten its texts, or choose a model with a larger window.',
  knowledgeLost:
    'The knowledge that this node requires does not fit into the window of the model, so nothing was done. Require less, or choose a model with a larger window.',
  notKept:
    'The message could not be stored, so it was not sent. Please free some disk space and try again. ({reason})',
  noReview:
    'The model has not come to a result. Please send the message again; the agent will go on from its last one.',
  elementOf: '{label}, in: {record}',
  exchangeStopped:
    '{sender} and {receiver} have written {count} messages to each other without a word from you, and were stopped. If they are to go on, write to one of them.',
  agentDeleted: 'This agent has been deleted.',
};
