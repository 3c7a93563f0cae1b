import { BookOpen, Bot, ChartNetwork, ClipboardList, LayoutGrid } from '@lucide/vue';
import { clientI18n, translate as t } from '../shared/i18n.ts';

/** What can be looked for in the gallery, in the order of its list. */
export const SHOWN_TYPES = [
  { id: 'agent', icon: Bot },
  { id: 'plandeck', icon: ClipboardList },
  { id: 'doc', icon: BookOpen },
  { id: 'library', icon: ChartNetwork },
  { id: 'app', icon: LayoutGrid },
] as const;

export type ShownType = (typeof SHOWN_TYPES)[number]['id'];

/** Companies may have types that this version doesn't know. */
export function typeLabel(type: string): string {
  const key = `templates.types.${type}`;
  return clientI18n.global.te(key) ? t(key) : type;
}
