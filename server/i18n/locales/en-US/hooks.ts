export default {
  circuitBreakerPaused:
    'Trigger "{description}" has failed {count} times in a row and has been auto-paused. Check this agent\'s model channel or the trigger setup, then resume it in the hooks panel. Last error: {error}',
  orphaned:
    'Trigger "{description}" has been paused: what it waits for was deleted. Delete it in the Triggers panel, or ask the agent to register a new one.',
  interrupted: 'The workbench was restarted before this wake-up was finished.',
};
