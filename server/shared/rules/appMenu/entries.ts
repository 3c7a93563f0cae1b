/*
 * Builds the groups of menu entries for choices and for help from labels, a state and a set of
 * actions. Nothing is stored here: marks and click handlers are fixed from the state at the time
 * of building, and a click only calls an action. A menu therefore has to be built again once the
 * state has changed.
 */
import type { AccentColor, Locale, LocaleSetting, Theme } from '../../records/config.ts';
import { ACCENTS, FEATURES, type Feature, LOCALES, THEMES } from './choices.ts';
import type { MenuLabels } from './labels.ts';
import { resolveHelpDocsUrl } from './language.ts';

/** An entry as the desktop shell's platform takes it; the page draws the same ones itself. */
export interface MenuItemTemplate {
  id?: string;
  label?: string;
  type?: 'separator' | 'radio' | 'checkbox';
  /** A standard command of the platform. */
  role?: Role;
  accelerator?: string;
  checked?: boolean;
  enabled?: boolean;
  click?: () => void;
  submenu?: MenuItemTemplate[];
}

type Role =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'unhide'
  | 'quit'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'reload'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'togglefullscreen'
  | 'minimize'
  | 'zoom'
  | 'front'
  | 'close';

export interface MenuState {
  theme: Theme;
  accent?: AccentColor;
  locale: LocaleSetting;
  /**
   * A feature that is missing here counts as off.
   */
  features: Partial<Record<Feature, boolean>>;
  brandName?: string;
  /**
   * May contain `{locale}`, which becomes `zh` or `en` when the address is resolved.
   */
  helpUrl: string | null;
  hasLocalGuide: boolean;
  /** Null where nobody writes one. */
  logFile: string | null;
  /** The language of the system, which the menus follow unless the user has chosen one. */
  hostLocale?: string;
}

export interface MenuActions {
  onNavigate: (tab: 'settings' | 'docs', extra?: { docId: string }) => void;
  onOpenAddress: (address: string) => void;
  onOpenOfflineHelp: () => void;
  onCopy: (text: string) => void;
  onTheme: (theme: Theme) => void;
  onAccent: (accent: AccentColor) => void;
  onLocale: (locale: LocaleSetting) => void;
  onFeature: (name: Feature, enabled: boolean) => void;
}

/**
 * The same object stands at several places in a menu, so changing it in one would change it in
 * all.
 */
export const SEPARATOR: MenuItemTemplate = { type: 'separator' };

export function choiceEntries(
  labels: MenuLabels,
  state: MenuState,
  actions: MenuActions,
): MenuItemTemplate[] {
  // Without a chosen accent, `indigo` is marked, the one whose label is `accentDefault`.
  const { theme, accent = 'indigo', locale, features } = state;
  // Makes one radio entry. Within a group the values differ, so at most the one equal to `current`
  // is marked: with the theme `dark`, `theme-dark` is checked while `theme-light` and
  // `theme-system` aren't.
  const choose = <Choice>(
    id: string,
    label: string,
    value: Choice,
    current: Choice,
    run: (value: Choice) => void,
  ): MenuItemTemplate => ({
    id,
    label,
    type: 'radio',
    checked: value === current,
    click: () => run(value),
  });
  // Both languages are named in themselves whatever the menu's language, so that users can find
  // their own in a menu they can't read.
  const languageLabels = { system: labels.followSystem, 'zh-CN': '中文', 'en-US': 'English' };
  return [
    {
      id: 'appearance',
      label: labels.appearance,
      submenu: [
        ...entriesOf(THEMES).map(([value, label]) =>
          choose(`theme-${value}`, labels[label], value, theme, actions.onTheme),
        ),
        SEPARATOR,
        ...entriesOf(ACCENTS).map(([value, label]) =>
          choose(`accent-${value}`, labels[label], value, accent, actions.onAccent),
        ),
      ],
    },
    {
      id: 'language',
      label: labels.language,
      submenu: LOCALES.map(value =>
        choose(`locale-${value}`, languageLabels[value], value, locale, actions.onLocale),
      ),
    },
    {
      id: 'experimental',
      label: labels.experimental,
      submenu: FEATURES.map(name => ({
        id: name,
        label: labels[name],
        type: 'checkbox',
        checked: Boolean(features[name]),
        // Sends the opposite of the state at building: a feature that was on sends `false`, and
        // does so again at a second click on the same menu.
        click: () => actions.onFeature(name, !features[name]),
      })),
    },
  ];
}

export function helpEntries(
  locale: Locale,
  labels: MenuLabels,
  { helpUrl, hasLocalGuide }: MenuState,
  { onNavigate, onOpenAddress, onOpenOfflineHelp }: MenuActions,
): MenuItemTemplate[] {
  // Null for an address that is missing, can't be parsed or isn't http or https.
  const onlineHelp = resolveHelpDocsUrl(locale, helpUrl);
  const openGuide = () => onNavigate('docs', { docId: 'guide' });
  return [
    {
      id: 'helpDocs',
      label: labels.helpDocs,
      // Without a site, the help that comes with the application is all there is.
      click: onlineHelp ? () => onOpenAddress(onlineHelp) : onOpenOfflineHelp,
    },
    { id: 'offlineHelpDocs', label: labels.offlineHelpDocs, click: onOpenOfflineHelp },
    ...(hasLocalGuide ? [{ id: 'localHelpDocs', label: labels.localHelpDocs, click: openGuide }] : []),
  ];
}

/** As the keys are ours, they are all there is. */
function entriesOf<Key extends string, Value>(record: Record<Key, Value>): [Key, Value][] {
  // `Object.entries` types keys as plain strings, so the cast brings back the union that
  // `labels[label]` and the actions need. Entries come in the order in which the record lists
  // them, which is thus the order in the menu.
  return Object.entries(record) as [Key, Value][];
}
