/**
 * English texts for triggers that were paused, missed, interrupted or given up, and for agents
 * that have reached their daily limit of wake-ups. `limitReached` is a group because the two kinds
 * of wake-up wait differently, so its texts need the full key, such as
 * `hooks.limitReached.events`; `hooks.limitReached` alone gives back the key. The counts are
 * parameters, so the limits themselves can change without touching these texts.
 */
export default {
  circuitBreakerPaused:
    'Trigger "{description}" has failed {count} times in a row and has been auto-paused. Check this agent\'s model channel or the trigger setup, then resume it in the hooks panel. Last error: {error}',
  orphaned:
    'Trigger "{description}" has been paused: what it waits for was deleted. Delete it in the Triggers panel, or ask the agent to register a new one.',
  interrupted: 'The workbench was restarted before this wake-up was finished.',
  limitReached: {
    events:
      'Agent “{agent}” has been woken {count} times today by events and intervals, which is the limit. Until midnight its events wait and its intervals rest; daily and weekly times come as usual.',
    reminders:
      'Agent “{agent}” has been woken {count} times today by one-time reminders, which is the limit. Those that come due until midnight wait for tomorrow.',
  },
  missed:
    'Trigger "{description}" was due at {time}, but the agent could not be woken then, for instance because the computer was asleep. It won\'t come any more.',
  givenUp:
    'An agent was cut off {count} times while it was working on what trigger "{description}" had woken it for, so it isn\'t woken for that again. Please look at how far it has come.',
};
