import { app, type NativeImage, nativeImage } from 'electron';

/** The picture with round corners, or as it is when it can't be rounded; null when it can't be read. */
export async function createRoundedIcon(file: string, { forDock = false } = {}): Promise<NativeImage | null> {
  const plain = nativeImage.createFromPath(file);
  if (plain.isEmpty()) return null;
  try {
    // Only a company's brand needs it.
    const { roundPicture } = await import('./roundedPicture.ts');
    const rounded = nativeImage.createFromBuffer(await roundPicture(file, { forDock }));
    return rounded.isEmpty() ? plain : rounded;
  } catch (error) {
    console.warn('[Shell] The brand icon could not be rounded:', error);
    return plain;
  }
}

/** Sets the icon in the dock of macOS; answers whether it did. */
export async function applyDockBranding(
  file: string,
  { isRounded }: { isRounded: boolean },
): Promise<boolean> {
  if (process.platform !== 'darwin' || !app.dock) return false;
  const icon = isRounded
    ? await createRoundedIcon(file, { forDock: true })
    : nativeImage.createFromPath(file);
  if (!icon || icon.isEmpty()) return false;
  app.dock.setIcon(icon);
  return true;
}
