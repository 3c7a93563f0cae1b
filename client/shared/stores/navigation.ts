import { until } from '@vueuse/core';
import { defineStore } from 'pinia';
import { ref, shallowRef } from 'vue';
import type { RowLink } from '../../../server/shared/rules/tables/rowLink.ts';
import { whileShown } from '../live/whileShown.ts';

export type TabId =
  | 'chat'
  | 'mail'
  | 'map'
  | 'apps'
  | 'job'
  | 'plandeck'
  | 'library'
  | 'docs'
  | 'team'
  | 'templates'
  | 'settings';

/** Answers whether the user may leave the screen; a screen with unsaved edits asks them first. */
type LeaveGuard = () => boolean | Promise<boolean>;

/** Which screen is shown, and what one screen asks another to open. */
export const useNavigation = defineStore('navigation', () => {
  const currentAppTab = ref<TabId>('chat');
  const activeTabGuard = shallowRef<LeaveGuard | null>(null);
  /** A tab of the settings screen that it should open; the screen takes it and empties it. */
  const settingsInitialTab = ref<string | null>(null);

  /** A row of a business table that the map should open; it takes and empties it as well. */
  const pendingRow = shallowRef<RowLink | null>(null);

  /** Switches to a tab unless the current screen holds the user back; answers whether the tab is shown. */
  async function openTab(tab: TabId): Promise<boolean> {
    if (tab === currentAppTab.value) return true;
    if (activeTabGuard.value && !(await activeTabGuard.value())) return false;
    currentAppTab.value = tab;
    return true;
  }

  async function openSettings(settingsTab: string): Promise<void> {
    if (await openTab('settings')) settingsInitialTab.value = settingsTab;
  }

  async function openRow(link: RowLink): Promise<void> {
    if (await openTab('map')) pendingRow.value = link;
  }

  return { currentAppTab, activeTabGuard, settingsInitialTab, pendingRow, openTab, openSettings, openRow };
});

/** For a question that comes later than what the user has asked for: nothing opens over another screen. */
export async function whenShown(tab: TabId): Promise<void> {
  await until(() => useNavigation().currentAppTab).toBe(tab);
}

/** Asks `guard` before the user leaves the calling screen for another tab. */
export function useLeaveGuard(guard: LeaveGuard): void {
  const navigation = useNavigation();
  whileShown(() => {
    navigation.activeTabGuard = guard;
    return () => {
      if (navigation.activeTabGuard === guard) navigation.activeTabGuard = null;
    };
  });
}
