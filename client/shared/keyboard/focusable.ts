const FOCUSABLE = 'a[href], button, input:not([type="hidden"]), select, textarea, summary, [tabindex]';

/** What the Tab key can reach, in document order: the elements inside the container, and itself. */
export function focusableElements(container: HTMLElement): HTMLElement[] {
  return [container, ...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    element =>
      element.tabIndex >= 0 &&
      !element.matches(':disabled') &&
      element.checkVisibility({ visibilityProperty: true }),
  );
}
