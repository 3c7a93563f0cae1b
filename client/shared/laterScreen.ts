import { type Component, defineAsyncComponent, h, ref } from 'vue';
import LoadingScreen from './components/LoadingScreen.vue';
import { loadLater } from './later.ts';

const START_MS = 1000;
const RETRY_MS = 2000;

type Load = () => Promise<{ default: Component }>;

/** A screen outside the first bundle. It is fetched soon after the start all the same, so that it opens at once. */
export function laterScreen(load: Load): Component {
  setTimeout(() => loadLater(load).catch(() => {}), START_MS);
  return screenOnDemand(load);
}

/** One that is fetched when it is opened. When the backend is away just then, that waits for the backend's return. */
export function screenOnDemand(load: Load): Component {
  const isUnreachable = ref(false);
  return defineAsyncComponent({
    loader: () => loadLater(load),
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
