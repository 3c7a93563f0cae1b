import { app, type BrowserWindow, type NativeImage, nativeImage } from 'electron';
import { asset } from './config.ts';
import { unreadCount } from './unreadCount.ts';

let dot: NativeImage | null = null;

/** Shows at the application's icon how many messages are unread; Linux has no common place for it. */
export function applyBadge(window: BrowserWindow | null, count: unknown, description = ''): void {
  const unread = unreadCount(count);
  if (process.platform === 'darwin') app.dock?.setBadge(unread > 0 ? String(unread) : '');
  if (process.platform !== 'win32') return;
  dot ??= nativeImage.createFromPath(asset('badge-dot.png'));
  if (unread > 0) window?.setOverlayIcon(dot, description || `${unread} unread`);
  else window?.setOverlayIcon(null, '');
}
