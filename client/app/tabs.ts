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
import type { TabId } from '../shared/stores/navigation.ts';

export interface Tab {
  id: TabId;
  icon: Component;
  /** The experimental feature that the tab belongs to. */
  feature?: 'lightApp' | 'businessMap';
  /** Missing while the screen isn't built. */
  screen?: Component;
}

export const tabGroups: { id: 'workspace' | 'settings'; tabs: Tab[] }[] = [
  {
    id: 'workspace',
    tabs: [
      { id: 'chat', icon: MessagesSquare },
      { id: 'mail', icon: Mail },
      { id: 'map', icon: Waypoints, feature: 'businessMap' },
      { id: 'apps', icon: LayoutGrid, feature: 'lightApp' },
      { id: 'job', icon: Workflow },
      { id: 'plandeck', icon: ClipboardList },
      { id: 'library', icon: ChartNetwork },
      { id: 'docs', icon: BookOpen },
    ],
  },
  {
    id: 'settings',
    tabs: [
      { id: 'team', icon: Bot },
      { id: 'templates', icon: PackageOpen },
      { id: 'settings', icon: Settings },
    ],
  },
];
