/*
 * Words a page's permission request for the user, narrowing media requests to the devices involved
 * before looking up the translation.
 */
import { clientI18n, translate as t } from '../i18n.ts';
import type { WebPageQuestion } from './desktopBridge.ts';

/** What a web page asks for, or what it wasn't allowed. */
export function pagePermissionLabel({
  permission,
  mediaTypes = [],
}: Pick<WebPageQuestion, 'permission' | 'mediaTypes'>): string {
  const name = permission === 'media' && mediaTypes.length > 0 ? mediaName(mediaTypes) : permission;
  const key = `chat.browser.permissions.${name}`;
  // A permission without a translation of its own gets the general wording, not a raw key.
  return t(clientI18n.global.te(key) ? key : 'chat.browser.permissions.other');
}

function mediaName(types: string[]): string {
  // Any list without video lands here, even one without audio.
  if (!types.includes('video')) return 'microphone';
  return types.includes('audio') ? 'cameraMicrophone' : 'camera';
}
