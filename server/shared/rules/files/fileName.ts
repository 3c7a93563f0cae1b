/** Whether a name from outside may become that of a file or folder: it then lies directly in its parent. */
export function canNameFile(name: unknown): name is string {
  return typeof name === 'string' && name !== '' && name !== '.' && name !== '..' && !/[/\\\0]/.test(name);
}

/** What is behind a colon is a hidden part of the file there, and some names are those of devices, with any ending. */
const STRANGE_ON_WINDOWS = /[\u0000-\u001f<>:"|?*]|^(con|prn|aux|nul|(com|lpt)[\d¹²³]) *(\.|$)/i;

/** The first name in a path that no file has on Windows, where a text would be lost behind it. */
export const strangeNameOnWindows = (path: string): string | undefined =>
  path
    .replace(/^([\\/]{2}[?.][\\/])?([a-z]:)?/i, '')
    .split(/[\\/]/)
    .find(name => STRANGE_ON_WINDOWS.test(name));

/** The name under which a file from outside is stored: readable, and never one that leads elsewhere. */
export function cleanFileName(name: string | null | undefined): string {
  const cleaned = repairEncoding(name || 'file')
    .replace(/[\u0000-\u001f\u007f\\/:*?"<>|]/g, '_')
    .trim()
    .replace(/\.{2,}/g, '_');
  return cleaned || 'file';
}

/** Some senders let UTF-8 pass for Latin-1. */
function repairEncoding(name: string): string {
  if (!/^[\u0000-\u00ff]*$/.test(name)) return name;
  const bytes = Uint8Array.from(name, character => character.charCodeAt(0));
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return name;
  }
}
