export default {
  circuitBreakerPaused:
    'Trigger "{description}" has failed {count} times in a row and has been auto-paused. Check this agent\'s model channel or the trigger setup, then resume it in the hooks panel. Last error: {error}',
  orphaned:
    'Trigger "{description}" has been paused: what it waits for was deleted. Delete it in the Triggers panel, or ask the agent to register a new one.',
  interrupted: 'The workbench was restarted before this wake-up was finished.',
  limitReached:
    'Agent “{agent}” has been woken {count} times today by events and intervals, which is the limit. Until midnight its events wait and its intervals rest; daily and weekly times come as usual.',
  givenUp:
    'An agent was cut off {count} times while it was working on what trigger "{description}" had woken it for, so it isn\'t woken for that again. Please look at how far it has come.',
};
