/**
 * Wraps path markup in one common SVG frame, so that all icons share their size and take the
 * text's colour.
 */
const icon = (paths: string): string =>
  `<svg viewBox="0 0 24 24" width="16" height="16" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${paths}</svg>`;

export const icons = {
  send: icon('<path d="M12 19V5M5 12l7-7 7 7"/>'),
  done: icon('<path d="M5 13l4.5 4.5L19 8"/>'),
  error: icon('<path d="M7 7l10 10M17 7L7 17"/>'),
};
