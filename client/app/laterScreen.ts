import { type Component, defineAsyncComponent, h, ref } from 'vue';
import { loadLater } from '../shared/later.ts';
import LoadingScreen from './LoadingScreen.vue';

const START_MS = 1000;
const RETRY_MS = 2000;

/**
 * A screen outside the first bundle. It is fetched soon after the start all the same, so that it opens at once. When
 * the backend is away just then, opening it waits for the backend's return.
 */
export function laterScreen(load: () => Promise<{ default: Component }>): Component {
  const loader = () => loadLater(load);
  const isUnreachable = ref(false);
  setTimeout(() => loader().catch(() => {}), START_MS);
  return defineAsyncComponent({
    loader,
    loadingComponent: () => h(LoadingScreen, { isUnreachable: isUnreachable.value }),
    delay: 0,
    onError: (_error, retry) => {
      isUnreachable.value = true;
      setTimeout(() => {
        askAgainForStyles();
        retry();
      }, RETRY_MS);
    },
  });
}

/** Importing again asks for the code only; a style sheet that failed stays in the page without content. */
function askAgainForStyles(): void {
  for (const link of document.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]')) {
    if (!link.sheet) link.replaceWith(link.cloneNode());
  }
}
