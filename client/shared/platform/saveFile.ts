const RELEASE_MS = 1000;

/** Gives the user a file. */
export function saveFile(name: string, content: Blob): void {
  const href = URL.createObjectURL(content);
  Object.assign(document.createElement('a'), { href, download: safeFilename(name) }).click();
  setTimeout(() => URL.revokeObjectURL(href), RELEASE_MS);
}

/** Others choose the names of files; not every system takes each of them. */
export const safeFilename = (name: string): string => name.replace(/[\\/:*?"<>|]/g, '_');
