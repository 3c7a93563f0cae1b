import { watch } from 'node:fs';

/** Calls back whenever the file has changed; `unwatched` is the warning when nobody can hear of that. */
export function watchFile(folder: string, file: string, unwatched: string, onChange: () => void): void {
  const warn = (error: unknown) => console.warn(unwatched, error);
  try {
    // Whoever saves the file puts another one in its place, so the folder is watched.
    const watcher = watch(folder, (_event, name) => {
      if (name === file) onChange();
    });
    watcher.on('error', warn);
  } catch (error) {
    warn(error);
  }
}
