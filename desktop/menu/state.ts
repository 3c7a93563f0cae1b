import { isDeepStrictEqual } from 'node:util';
import { CONFIG_DIR, HELP_URL } from '../../server/config.ts';
import type { AccentColor, AppConfig, LocaleSetting, Theme } from '../../server/shared/records/config.ts';
import { changeConfig, loadConfig } from '../../server/storage/settings/index.ts';
import { watchFile } from '../watchFile.ts';

/** What the menus show of the settings, which the page and the backend change too. */
interface ShownSettings {
  theme: Theme;
  accent: AccentColor;
  locale: LocaleSetting;
  features: AppConfig['features'];
  helpUrl: string | null;
}

export let menuState: ShownSettings = {
  theme: 'light',
  accent: 'indigo',
  locale: 'system',
  features: { lightApp: false, businessMap: false },
  helpUrl: HELP_URL || null,
};

/** Settings that can't be read leave the menus as they are. */
export function loadMenuState(): void {
  try {
    const { theme = 'light', accentColor, locale, features, helpUrl } = loadConfig();
    menuState = { theme, accent: accentColor, locale, features, helpUrl: HELP_URL || helpUrl || null };
  } catch (error) {
    console.error('[Menu] Failed to load menu state', error);
  }
}

/** What was chosen in a menu. It holds for this run also when it can't be stored; answers whether it was. */
export function persistMenuState(change: Partial<Omit<ShownSettings, 'helpUrl'>>): boolean {
  menuState = { ...menuState, ...change };
  const { accent, ...others } = change;
  try {
    changeConfig({ ...others, ...(accent && { accentColor: accent }) });
    return true;
  } catch (error) {
    console.error('[Menu] Failed to persist menu state', error);
    return false;
  }
}

/** Calls back when somebody else has changed what the menus show. */
export function watchMenuState(onChange: () => void): void {
  watchFile(CONFIG_DIR, 'app.json', '[Menu] Settings watch unavailable', () => {
    const before = menuState;
    loadMenuState();
    if (!isDeepStrictEqual(menuState, before)) onChange();
  });
}
