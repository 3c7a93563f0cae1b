/*
 * Calls loadsOfScreen once, so that all importers share the same three values.
 */
import { loadsOfScreen } from '../shared/live/loaded.ts';

export const { isShown: areAppsShown, loadWhileShown, loaded } = loadsOfScreen();
