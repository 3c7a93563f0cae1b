export const pathIn = (folder: string, name: string): string =>
  folder === '.' || !folder ? name : `${folder.replace(/\/$/, '')}/${name}`;

/** The folder around a path; that of the app has none. */
export const parentOf = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf('/'))) || '.';
