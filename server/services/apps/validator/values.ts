import { isRecord } from '../../../shared/isRecord.ts';
import { isText } from '../../../shared/isText.ts';

export const isUrl = (value: unknown): value is string => isText(value) && /^https?:\/\//.test(value);

/** Whether an id from a package can become the name of a file. */
export const isPackageId = (value: unknown): value is string =>
  isText(value) && /^[\w.-]{1,200}$/.test(value) && value !== '.' && !value.includes('..');

/** A page on a server of the app: neither another server nor a place within the page. */
export const isPagePath = (value: unknown): value is string =>
  isText(value) && /^\/(?!\/)[^?#\u0000-\u001f]*$/.test(value);

/** Whether agents can read and operate the page. */
export const isWebview = (ui: unknown): boolean =>
  isRecord(ui) && (ui.type === 'browser' || (ui.type === 'web' && ui.renderer === 'webview'));

/** The members of a list that have members themselves. */
export const recordsOf = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isRecord) : [];

export const membersOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});
