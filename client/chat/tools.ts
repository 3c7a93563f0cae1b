/** What the chat needs only once something is asked for or proposed; `later.ts` brings it. */
export { findCommand } from './commands/index.ts';
export { default as SlashCommandHelper } from './commands/SlashCommandHelper.vue';
export { default as HooksPanel } from './hooks/HooksPanel.vue';
export { offerCard, offerPlan } from './proposals/offer.ts';
