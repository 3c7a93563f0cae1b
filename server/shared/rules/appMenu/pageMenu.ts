import {
  choiceEntries,
  helpEntries,
  type MenuActions,
  type MenuItemTemplate,
  type MenuState,
  SEPARATOR,
} from './entries.ts';
import { menuLabels } from './labels.ts';
import { resolveMenuLocale } from './language.ts';

/** What makes sense of the application's menu in a plain browser, which has its own for all else. */
export function buildPageMenu(state: MenuState, actions: MenuActions): MenuItemTemplate[] {
  const locale = resolveMenuLocale(state.locale, state.hostLocale);
  const labels = menuLabels(locale, state.brandName);
  const { logFile } = state;
  const copyLogPath = { id: 'copyLogPath', label: labels.copyLogPath, click: () => actions.onCopy(logFile!) };
  return [
    { id: 'settings', label: labels.settingsMenu, click: () => actions.onNavigate('settings') },
    SEPARATOR,
    ...choiceEntries(labels, state, actions),
    SEPARATOR,
    ...helpEntries(locale, labels, state, actions),
    ...(logFile ? [SEPARATOR, copyLogPath] : []),
  ];
}
