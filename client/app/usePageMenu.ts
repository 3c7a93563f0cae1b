/*
 * Builds the page's menu at each click from the settings and from facts that the backend gave
 * earlier. buildPageMenu decides on the items and calls back for what they do; toEntry turns its
 * templates into the entries that openMenu shows. The facts are read once at the start and again
 * after each opening.
 */
import {
  BookOpen,
  CircleQuestionMark,
  Copy,
  FlaskConical,
  Languages,
  LifeBuoy,
  Settings,
  SunMoon,
} from '@lucide/vue';
import { type Component, ref } from 'vue';
import type { MenuFacts } from '../../server/shared/records/config.ts';
import { buildPageMenu, type MenuItemTemplate } from '../../server/shared/rules/appMenu/index.ts';
import { api } from '../shared/api/index.ts';
import { clientI18n, translate } from '../shared/i18n.ts';
import { type MenuEntry, openMenu } from '../shared/menu.ts';
import { useSettingsStore } from '../shared/stores/settings/index.ts';
import { useToast } from '../shared/toast.ts';
import { openFromMenu } from './openFromMenu.ts';

/**
 * Keyed by the id of the menu item; an item whose id is missing here has no icon.
 */
const ICONS: Record<string, Component> = {
  settings: Settings,
  appearance: SunMoon,
  language: Languages,
  experimental: FlaskConical,
  helpDocs: CircleQuestionMark,
  offlineHelpDocs: LifeBuoy,
  localHelpDocs: BookOpen,
  copyLogPath: Copy,
};

/** The menu of the page in a plain browser; the desktop shell has one of its own. Answers what opens it. */
export function usePageMenu(): (event: MouseEvent) => void {
  const settings = useSettingsStore();
  const { toast } = useToast();
  const facts = ref<MenuFacts>({ helpUrl: null, hasLocalGuide: false, logFile: null });

  /** For the next time, as the menu opens at once. */
  async function readFacts(): Promise<void> {
    // When reading fails, the facts known so far stay.
    facts.value = await api.getMenuFacts().catch(() => facts.value);
  }
  void readFacts();

  async function copy(text: string): Promise<void> {
    // A refused clipboard throws here, so success is told only after the text was copied.
    await navigator.clipboard.writeText(text);
    toast.success(translate('nav.logPathCopied'));
  }

  // A function, so that each opening sees the settings, facts and language of that moment.
  const entries = () =>
    buildPageMenu(
      { ...settings, ...facts.value, hostLocale: navigator.language },
      {
        onNavigate: (tab, extra) => openFromMenu(tab, extra?.docId),
        onOpenAddress: address => window.open(address, '_blank', 'noopener'),
        onOpenOfflineHelp: () =>
          window.open(
            `/help-offline.html#${clientI18n.global.locale.value.slice(0, 2)}`,
            '_blank',
            'noopener',
          ),
        onCopy: copy,
        onTheme: settings.chooseTheme,
        onAccent: settings.chooseAccent,
        onLocale: settings.chooseLocale,
        onFeature: settings.chooseFeature,
      },
    );

  return event => {
    openMenu(event, entries().map(toEntry));
    void readFacts();
  };
}

/**
 * Calls itself for submenus, so entries may be nested to any depth. The colour comes out of the
 * id: 'accent-blue' gives the paint 'blue', other ids give none.
 */
function toEntry({ id = '', label = '', type, checked, click, submenu }: MenuItemTemplate): MenuEntry {
  if (type === 'separator') return '-';
  return {
    label,
    icon: ICONS[id],
    checked,
    isSwitch: type === 'checkbox',
    paint: /^accent-(.*)/.exec(id)?.[1],
    items: submenu?.map(toEntry),
    run: click,
  };
}
