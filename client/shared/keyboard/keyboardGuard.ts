import { useEventListener } from '@vueuse/core';
import { type Ref, watchEffect } from 'vue';
import type { WebView } from '../platform/webView.ts';

/** While an agent works in a page, the keyboard passes over it, and the page can't take it from what the user writes. */
export function useKeyboardGuard(view: Ref<WebView | null>, isAgents: () => boolean): void {
  watchEffect(() => {
    if (isAgents()) view.value?.setAttribute('tabindex', '-1');
    else view.value?.removeAttribute('tabindex');
  });
  useEventListener(view, 'focusin', ({ relatedTarget }: FocusEvent) => {
    if (isAgents() && relatedTarget instanceof HTMLElement) relatedTarget.focus();
  });
}
