/**
 * Words what a workflow reports about its jobs and steps, from the start through sending, replies,
 * skipping, retrying and cancelling to completion or failure. Some texts are built from others:
 * error.message takes a finished {stepInfo}, an {agent} part and an {error}, which could give 'Job
 * "Report" step 2/5 failed (Agent Ada): Agent reported an error'. No space stands before {agent}
 * there or in the cancel messages, because each agentSuffix brings its own leading space; without
 * an agent the sentence closes up with no gap.
 */
export default {
  error: {
    noAgent: 'Job must specify an execution agent',
    adapterNotFound: 'Adapter {name} not found',
    noSuchAgent: 'There is no agent {name}',
    sendFailed: 'Send failed: {msg}',
    stepTimeout: 'Step timed out (no response for {minutes} minutes)',
    nudgeExhausted:
      'Agent still did not finish the step after {count} follow-up nudges; manual check required',
    agentFailed: 'Agent execution failed: {msg}',
    noModel: 'No model is set up yet. Please add one in the settings.',
    agentCancelled: 'Agent task was cancelled',
    title: 'Workflow Error',
    stepInfo: 'Job "{title}" step {step}/{total}',
    jobInfo: 'Job "{title}" ({id})',
    message: '{stepInfo} failed{agent}: {error}',
    agentSuffix: ' (Agent {name})',
    agentReported: 'Agent reported an error',
    jobIdMismatch: 'Job ID in workflow marker mismatch: {reply} ≠ {expected}',
    invalidStatus: "Agent reply status '{status}' is not a valid completion status; workflow cannot advance",
    stepIdMismatch: 'Step ID mismatch: reply references step {reply}, current step is {current}',
    advanceFailed: 'Failed to advance workflow: {msg}',
    tooManyReturns:
      'Step {step} was sent back {count} times and still is not accepted; manual check required',
    lostWay: 'The review says "{verdict}", but the step to go to then has been deleted. Please set it again',
    interrupted: 'The system was closed while it ran',
    abandoned: 'The run was interrupted, and no agent works on it',
    knowledgeTooLarge:
      'The knowledge that this node requires and the texts of the step do not fit into the window of the model. Shorten them, or choose a model with a larger window.',
    exception: 'Workflow processing exception: {msg}',
  },
  verdict: {
    pass: 'pass',
    fail: 'reject',
  },
  start: {
    title: 'Workflow Started',
    messageReuse: 'Job "{title}" re-run with cached input\nInput: {input}',
    message: 'Job "{title}" started',
  },
  sent: {
    title: 'Message Sent',
    stepMessage: 'Step {step}/{total} of job "{title}" sent to {agent}',
    jobMessage: 'Job "{title}" sent to {agent}',
  },
  reply: {
    title: 'Agent Reply Received',
    stepMessage: 'Reply from {agent} — job "{title}" step {step}/{total}: {text}',
    jobMessage: 'Reply from {agent} — job "{title}": {text}',
  },
  stepLabel: {
    transition: 'Conditional Jump',
    agentNext: 'Agent-Directed Jump',
    advance: 'Workflow Advanced',
  },
  step: {
    message: 'Job "{title}" step {step}/{total}',
  },
  skip: {
    output: 'Skipped by user',
    title: 'Step Skipped, Workflow Advanced',
    message: 'Step {step} of job "{title}" was skipped; now running step {next}/{total}',
  },
  completeStep: {
    output: 'Manually marked complete by user',
    title: 'Step Manually Completed, Workflow Advanced',
    message: 'Step {step} of job "{title}" was manually completed; now running step {next}/{total}',
  },
  cancel: {
    broadcast: 'Workflow cancelled by user',
    title: 'Workflow Cancelled',
    stepMessage: 'Job "{title}" ({id}) cancelled at step {step}/{total}{agent}',
    message: 'Job "{title}" ({id}) cancelled{agent}',
    agentSuffix: ' (Agent: {name})',
  },
  retry: {
    onlyError: 'Only failed or in-progress steps can be retried',
    noAgent: 'Step has no agent specified',
    titleNote: 'Step Retry (with notes)',
    title: 'Step Retry',
    messageNote: 'Re-running step {step}/{total} of job "{title}" with user adjustment notes (Agent {agent})',
    message: 'Re-running step {step}/{total} of job "{title}" (Agent {agent})',
  },
  complete: {
    title: 'Workflow Completed',
    message: 'Job "{title}" ({id}) completed',
  },
};
