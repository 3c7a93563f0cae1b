import type { AppUi } from '../../../server/shared/records/apps.ts';
import { url } from '../../shared/api/request.ts';
import { FRAME_SANDBOX } from './pageAddress.ts';

/**
 * Where the page of an app may go in its frame, as sources of a policy. Null for an app that is a website itself, which
 * may lead through others, such as a login.
 */
export function ownPlace(appId: string, ui: AppUi, address: string): string | null {
  if (ui.type === 'web' && ui.source === 'remote') return null;
  const { origin, port } = new URL(address, location.href);
  if (ui.type === 'web' && ui.source === 'runtime') return `${origin}/ http://localhost:${port}/`;
  const files = [url`/app-runtime/${appId}/`, url`/api/apps/${appId}/bridge/fs-file`];
  const pages = ui.type === 'composed' ? ['/vnxapp-runtime/composed.html'] : [];
  return [...files, ...pages].map(path => origin + path).join(' ');
}

/**
 * The document of a frame of ours around the page, whose policy keeps the page at its place: the workbench can't tell the
 * page from a website to which it has gone, and would give that all that the app may do.
 */
export const frameAround = (place: string): string => `<!doctype html>
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; frame-src ${place} mailto: tel:">
<style>
  body { margin: 0 }
  iframe { display: block; width: 100vw; height: 100vh; border: 0 }
</style>`;

/** Through a frame of another scheme, no page would show the ground of the workbench. */
export function wearScheme({ contentDocument }: HTMLIFrameElement): void {
  const { colorScheme } = getComputedStyle(document.documentElement);
  if (contentDocument) contentDocument.documentElement.style.colorScheme = colorScheme;
}

/** Loads the page into the frame around it. Whoever is to hear the page listens before that. */
export function fillFrame(
  around: HTMLIFrameElement,
  address: string,
  listen: (frame: HTMLIFrameElement) => void,
): HTMLIFrameElement {
  const { contentDocument, contentWindow, title } = around;
  wearScheme(around);
  const frame = contentDocument!.createElement('iframe');
  frame.setAttribute('sandbox', FRAME_SANDBOX);
  frame.title = title;
  frame.src = address;
  listen(frame);
  contentDocument!.body.append(frame);
  // Whoever gives the keyboard to the frame around means the page, which can't take it before that one has it.
  const handOn = () => contentDocument!.hasFocus() && frame.focus();
  contentWindow!.addEventListener('focus', () => setTimeout(handOn));
  return frame;
}
