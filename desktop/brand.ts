import { app, type NativeImage } from 'electron';
import { getCachedBranding } from '../server/services/company/index.ts';
import { asset, DATA_DIR } from './config.ts';
import { applyDockBranding, createRoundedIcon } from './runtimeBranding.ts';

const IS_MAC = process.platform === 'darwin';
let runtimeWindowIcon: NativeImage | null = null;

/** The brand as it is now: it may change at any moment, so nobody keeps it. */
export function currentBranding(): ReturnType<typeof getCachedBranding> {
  try {
    return getCachedBranding(DATA_DIR);
  } catch {
    return { title: 'Vantrel', iconPath: null, splashPath: null };
  }
}

/** Names the application after the brand, and prepares its icon. */
export async function takeBrand(): Promise<void> {
  const { title, iconPath } = currentBranding();
  app.setName(title);
  runtimeWindowIcon = iconPath && !IS_MAC ? await createRoundedIcon(iconPath) : null;
  await applyDockBranding(iconPath ?? asset('app-icon.png'), { isRounded: iconPath !== null });
}

/** A brand icon that can't be read counts as none: a tray with it could not be made, and the start would fail. */
export const windowIcon = (): NativeImage | string => runtimeWindowIcon ?? asset('app-icon.png');

/** macOS colours its tray by itself, and so wants a template. */
export const trayIcon = (): NativeImage | string =>
  IS_MAC ? asset('tray-iconTemplate.png') : (runtimeWindowIcon ?? asset('tray-icon.png'));
