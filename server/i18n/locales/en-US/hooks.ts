export default {
  circuitBreakerPaused:
    'Trigger "{description}" has failed {count} times in a row and has been auto-paused. Check this agent\'s model channel or the trigger setup, then resume it in the hooks panel. Last error: {error}',
  interrupted: 'The workbench was restarted before this wake-up was finished.',
};
