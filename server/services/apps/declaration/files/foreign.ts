import type { Dirent } from 'node:fs';

// What others wrote and an installation put there.

export const isPackages = (folder: string): boolean =>
  folder === 'node_modules' || folder === 'site-packages';

/** What comes with every Python. */
export const isPythonLibrary = (entries: Dirent[]): boolean =>
  ['os.py', 'encodings'].every(name => entries.some(entry => entry.name === name));
