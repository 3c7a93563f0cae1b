/*
 * Calls loadsOfScreen once, so that all importers share the same three results.
 */
import { loadsOfScreen } from '../shared/live/loaded.ts';

export const { isShown: isMapShown, loadWhileShown, loaded } = loadsOfScreen();
