import { defineAsyncComponent } from 'vue';
import { loadLater } from '../shared/later.ts';

const START_MS = 1000;

/** The parts of the chat outside the first bundle. */
export const loadTools = () => loadLater(() => import('./tools.ts'));
// Soon after the start all the same, so that the first use needn't wait.
setTimeout(() => loadTools().catch(() => {}), START_MS);

export const SlashCommandHelper = defineAsyncComponent(async () => (await loadTools()).SlashCommandHelper);
export const HooksPanel = defineAsyncComponent(async () => (await loadTools()).HooksPanel);
