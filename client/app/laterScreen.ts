import { type Component, defineAsyncComponent } from 'vue';

const START_MS = 1000;

/**
 * A screen outside the first bundle. It is fetched soon after the start all the same, so that it opens at once, also
 * while the backend restarts.
 */
export function laterScreen(load: () => Promise<{ default: Component }>): Component {
  setTimeout(() => load().catch(() => {}), START_MS);
  return defineAsyncComponent(load);
}
