import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';

const KEPT_MS = 24 * 60 * 60 * 1000;

/**
 * Where packages of one kind wait, unpacked, for the choices of the user, also while the backend is closed. What a killed
 * backend has left there goes, too.
 */
export class PreparedFolders {
  readonly #parent: string;
  readonly #prefix: string;

  constructor(parent: string, prefix: string) {
    this.#parent = resolve(parent);
    this.#prefix = prefix;
  }

  /** The path for a new one, which has still to be made. */
  next(): string {
    void this.#removeForgotten();
    return join(this.#parent, this.#prefix + randomUUID());
  }

  /** The folder that somebody names, if it is one of these; it may be gone. */
  find(given: unknown): string | null {
    const folder = resolve(String(given ?? ''));
    const isOurs = dirname(folder) === this.#parent && folder.startsWith(join(this.#parent, this.#prefix));
    return isOurs ? folder : null;
  }

  /** Those about which nobody has decided for a day. */
  async #removeForgotten(): Promise<void> {
    for (const name of await readdir(this.#parent).catch(() => [])) {
      if (!name.startsWith(this.#prefix)) continue;
      const folder = join(this.#parent, name);
      const isOld = await stat(folder).then(
        ({ mtimeMs }) => Date.now() - mtimeMs > KEPT_MS,
        () => false,
      );
      if (isOld) await rm(folder, { recursive: true, force: true }).catch(() => {});
    }
  }
}

/** Whether there is an unpacked package. */
export const holdsPackage = (folder: string): boolean => existsSync(join(folder, 'manifest.json'));
