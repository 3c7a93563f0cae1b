/*
 * Lists the screens of the app with their icons, their badges and the conditions under which they
 * show. Chat is imported with this module, while the other screens are fetched through import() by
 * laterScreen. Badges and conditions are functions that ask the stores at each call, so the list
 * itself is built once and never changes with the state. Loading this module also enters two pages
 * into settingsPages.
 */
import {
  BookOpen,
  Bot,
  ChartNetwork,
  ClipboardList,
  LayoutGrid,
  Mail,
  MessagesSquare,
  PackageOpen,
  Settings,
  Waypoints,
  Workflow,
} from '@lucide/vue';
import type { Component } from 'vue';
import Chat from '../chat/Chat.vue';
import { useChatStore } from '../chat/store/index.ts';
import { translate } from '../shared/i18n.ts';
import { laterScreen } from '../shared/laterScreen.ts';
import { settingsPages } from '../shared/settingsPages.ts';
import { useBoardStore } from '../shared/stores/board.ts';
import { useConnectorsStore } from '../shared/stores/connectors.ts';
import { useLibraryStore } from '../shared/stores/library.ts';
import { useLibraryPackages } from '../shared/stores/libraryPackages.ts';
import { useMailStore } from '../shared/stores/mail.ts';
import type { TabId } from '../shared/stores/navigation.ts';
import { useSettingsStore } from '../shared/stores/settings/index.ts';

export interface Tab {
  id: TabId;
  icon: Component;
  screen: Component;
  /** Built anew at each visit; the others stay as they were left. */
  isFresh?: boolean;
  /** Always, when missing. */
  isShown?: () => boolean;
  /** What waits in the screen. */
  badge?: () => TabBadge;
}

/** A number of new things, or one word about what is running; a number of 0 and no word show nothing. */
export interface TabBadge {
  count?: number;
  text?: string;
  tone?: 'ok' | 'warn';
  /**
   * Required even when nothing shows: runningLibrary then answers an empty one.
   */
  title: string;
}

/**
 * The stores are asked for inside these functions because main.ts creates Pinia only after its
 * imports have run; a call at the top of this module could come too early.
 */
const unreadMessages = () => ({ count: useChatStore().totalUnread, title: translate('nav.badge.unread') });
const unreadMail = () => ({ count: useMailStore().unread, title: translate('nav.badge.mailUnread') });
const undecidedMessages = () => ({
  count: useConnectorsStore().undecided,
  title: translate('nav.badge.undecided'),
});
/**
 * An object comes back also when no job is in progress; the empty text is what hides the badge.
 */
const runningJobs = () => ({
  text: useBoardStore().jobs.some(job => job.status === 'in-progress') ? translate('nav.badge.running') : '',
  tone: 'ok' as const,
  title: translate('nav.badge.runningTitle'),
});
/** Libraries can be large: whatever takes long with them shows here, as the user may be elsewhere. */
function runningLibrary(): TabBadge {
  const packages = useLibraryPackages();
  // Only one word fits, so importing goes before exporting, and exporting before indexing.
  // Packages that are still arriving count as importing. With nothing going on, this is false.
  const work =
    packages.isImporting || packages.arriving > 0
      ? 'importing'
      : packages.exporting.size > 0
        ? 'exporting'
        : useLibraryStore().isIndexing && 'indexing';
  // The word is part of the keys: 'exporting' reads nav.badge.exporting and
  // nav.badge.exportingTitle, so a further kind of work needs both texts.
  return work
    ? { text: translate(`nav.badge.${work}`), tone: 'warn', title: translate(`nav.badge.${work}Title`) }
    : { title: '' };
}
/**
 * Answers a function rather than the value, so that a feature switched later shows or hides its
 * screen without building the list anew.
 */
const isEnabled = (feature: string) => () => useSettingsStore().isFeatureEnabled(feature);

/** The screens in the order of the sidebar. */
export const tabGroups: { id: 'workspace' | 'settings'; tabs: Tab[] }[] = [
  {
    id: 'workspace',
    tabs: [
      { id: 'chat', icon: MessagesSquare, screen: Chat, badge: unreadMessages },
      {
        id: 'mail',
        icon: Mail,
        screen: laterScreen(() => import('../mail/MailView.vue')),
        isShown: () => useMailStore().hasAccounts,
        badge: unreadMail,
      },
      {
        id: 'map',
        icon: Waypoints,
        screen: laterScreen(() => import('../map/MapView.vue')),
        isShown: isEnabled('businessMap'),
      },
      {
        id: 'apps',
        icon: LayoutGrid,
        screen: laterScreen(() => import('../apps/AppsView.vue')),
        isShown: isEnabled('lightApp'),
      },
      {
        id: 'job',
        icon: Workflow,
        screen: laterScreen(() => import('../board/Board.vue')),
        badge: runningJobs,
      },
      {
        id: 'plandeck',
        icon: ClipboardList,
        screen: laterScreen(() => import('../plandecks/PlandeckView.vue')),
        isFresh: true,
      },
      {
        id: 'library',
        icon: ChartNetwork,
        screen: laterScreen(() => import('../library/Library.vue')),
        badge: runningLibrary,
      },
      { id: 'docs', icon: BookOpen, screen: laterScreen(() => import('../docs/Docs.vue')) },
    ],
  },
  {
    id: 'settings',
    tabs: [
      { id: 'team', icon: Bot, screen: laterScreen(() => import('../team/Team.vue')) },
      {
        id: 'templates',
        icon: PackageOpen,
        screen: laterScreen(() => import('../templates/Templates.vue')),
      },
      {
        id: 'settings',
        icon: Settings,
        screen: laterScreen(() => import('../settings/Settings.vue')),
        badge: undecidedMessages,
      },
    ],
  },
];

/**
 * All eleven in the order of the sidebar, hidden ones too: isShown isn't asked here.
 */
export const allTabs = tabGroups.flatMap(group => group.tabs);

// These two are set as this module loads, so settingsPages holds them only once it has been
// imported.
settingsPages.connectors = laterScreen(() => import('../connectors/ConnectorSettings.vue'));
settingsPages.mail = laterScreen(() => import('../mail/MailSettings.vue'));
