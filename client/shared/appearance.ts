import { ref } from 'vue';
import type { AccentColor, Theme } from '../../server/shared/records/config.ts';
import { remember } from './platform/remembered.ts';

/** Read again before the next first paint, so that the page opens in its own colours. */
const APPEARANCE_KEY = 'vantrel-appearance';

/** The theme and the accent colour that the page wears; the settings say which. */
export function useAppearance() {
  const theme = ref<Theme>('light');
  const accent = ref<AccentColor>('indigo');

  function setTheme(value?: Theme): void {
    theme.value = value || 'light';
    applyAppearance();
  }

  function setAccent(value?: AccentColor): void {
    accent.value = value || 'indigo';
    applyAppearance();
  }

  const prefersDark = matchMedia('(prefers-color-scheme: dark)');
  prefersDark.addEventListener('change', () => {
    if (theme.value === 'system') applyAppearance();
  });

  function applyAppearance(): void {
    const { dataset } = document.documentElement;
    const systemTheme = prefersDark.matches ? 'dark' : 'light';
    dataset.theme = theme.value === 'system' ? systemTheme : theme.value;
    if (accent.value === 'indigo') delete dataset.accent;
    else dataset.accent = accent.value;
    rememberAppearance(JSON.stringify({ theme: theme.value, accent: accent.value }));
  }

  return { theme, accent, setTheme, setAccent, applyAppearance };
}

function rememberAppearance(appearance: string): void {
  remember(APPEARANCE_KEY, appearance);
  try {
    localStorage.setItem(APPEARANCE_KEY, appearance);
  } catch {
    // The cookie is enough.
  }
}
