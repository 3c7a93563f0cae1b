const UNITS = ['B', 'KB', 'MB', 'GB'];

export const pathIn = (folder: string, name: string): string =>
  folder === '.' || !folder ? name : `${folder.replace(/\/$/, '')}/${name}`;

/** The folder around a path; that of the app has none. */
export const parentOf = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf('/'))) || '.';

export function sizeText(bytes: number): string {
  let value = bytes;
  let unit = 0;
  for (; value >= 1024 && unit < UNITS.length - 1; unit++) value /= 1024;
  return `${unit ? value.toFixed(1) : value} ${UNITS[unit]}`;
}
