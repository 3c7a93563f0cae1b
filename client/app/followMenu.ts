import type { MenuAction } from '../../server/shared/records/config.ts';
import { desktopBridge } from '../shared/platform/desktopBridge.ts';
import { useSettingsStore } from '../shared/stores/settings/index.ts';
import { openFromMenu } from './openFromMenu.ts';

/** Does what the user chooses in the menus of the desktop shell; the returned function stops that. */
export function followMenu(): () => void {
  return desktopBridge.onMenuAction?.(act) ?? (() => {});
}

function act(action: MenuAction) {
  const settings = useSettingsStore();
  switch (action.type) {
    case 'navigate':
      return openFromMenu(action.tab, action.docId);
    case 'features':
      return settings.setFeatures(action.features);
    case 'theme':
      return settings.setTheme(action.theme);
    case 'accent':
      return settings.setAccent(action.accent);
    case 'locale':
      return settings.setLocale(action.locale);
  }
}
