import { type Component, shallowRef } from 'vue';

export interface MenuItem {
  label: string;
  icon?: Component;
  /** A second, quiet line. */
  hint?: string;
  danger?: boolean;
  /** It leads away from the usual way. */
  isSide?: boolean;
  disabled?: boolean;
  /** For a choice among several: whether this one is in force. */
  checked?: boolean;
  /** With `checked`: it is chosen for itself, whatever the others are. */
  isSwitch?: boolean;
  /** Shows the accent colour of this name. */
  paint?: string;
  /** A menu beside this entry, which then does nothing itself. */
  items?: MenuEntry[];
  run?: () => unknown;
}

/** `'-'` draws a line, a bare text a small heading. */
export type MenuEntry = MenuItem | string;

export interface OpenMenu {
  id: number;
  entries: MenuEntry[];
  /** What the menu hangs from. */
  anchor: HTMLElement;
  /** Where the pointer was, when it opened a context menu. */
  point?: { x: number; y: number };
  /** It opens upwards, because what stands below should stay in view. */
  isAbove?: boolean;
}

let nextId = 0;
export const newMenuId = () => nextId++;
export const currentMenu = shallowRef<OpenMenu | null>(null);

/**
 * Opens a menu below the clicked button, or at the pointer for a context menu:
 * `@click="openMenu($event, entries)"`, `@contextmenu.prevent="openMenu($event, entries)"`.
 */
export function openMenu(event: MouseEvent, entries: MenuEntry[], { isAbove = false } = {}): void {
  const anchor = event.currentTarget as HTMLElement;
  // Nothing hangs from a part of a drawing, so its menu also opens at a point when the keyboard has asked for it.
  const atPointer =
    event.type === 'contextmenu' && (event.button === 2 || event.currentTarget instanceof SVGElement);
  if (currentMenu.value?.anchor === anchor && !atPointer) {
    // The second click on a button closes its menu.
    currentMenu.value = null;
    return;
  }
  currentMenu.value = {
    id: newMenuId(),
    entries,
    anchor,
    isAbove,
    point: atPointer ? { x: event.clientX, y: event.clientY } : undefined,
  };
}
