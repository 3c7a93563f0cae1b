import type { ObjectDirective } from 'vue';
import { focusableElements } from './focusable.ts';

/** Some pages of tests have none. */
const observer =
  typeof ResizeObserver === 'undefined'
    ? undefined
    : new ResizeObserver(entries => {
        for (const { target } of entries) setReachable(target as HTMLElement);
      });

/** What scrolls can be reached by keyboard when its first part is to be read: the keys would jump over that. */
function setReachable(area: HTMLElement): void {
  const scrolls = area.scrollHeight > area.clientHeight || area.scrollWidth > area.clientWidth;
  const next = scrolls && focusableElements(area).find(element => element !== area);
  const way = next ? next.getBoundingClientRect().top - area.getBoundingClientRect().top : Infinity;
  if (scrolls && way + area.scrollTop > area.clientHeight) area.tabIndex = 0;
  else area.removeAttribute('tabindex');
}

/** Lets the keyboard scroll an element, whenever there is something to scroll. */
export function letKeysScroll(area: Element): void {
  // It is measured anew, after the next layout.
  observer?.unobserve(area);
  observer?.observe(area);
}

export const vScrollKeys: ObjectDirective<HTMLElement> = { mounted: letKeysScroll, updated: letKeysScroll };
