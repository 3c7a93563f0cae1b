import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { LIBRARIES_DIR } from '../../../config.ts';
import { readJsonFile, writeJsonFile } from '../../../storage/jsonFile.ts';

/** Beside the libraries, so that a folder can be put in their place in one step. */
const STAGES_DIR = join(LIBRARIES_DIR, '.packages');

/** How far an import is whose package was checked. From then on it is finished, by the next start if need be. */
interface Progress {
  libraryId: string;
  /** Its rows and files are in their place; its chunks may not be. */
  isStored: boolean;
}

/** A folder of its own for a package that is written or read. */
export class Stage {
  readonly folder: string;
  readonly #progressFile: string;

  constructor(folder = join(STAGES_DIR, randomUUID())) {
    this.folder = folder;
    this.#progressFile = join(folder, 'import.json');
    mkdirSync(folder, { recursive: true });
  }

  path(...segments: string[]): string {
    return join(this.folder, ...segments);
  }

  get progress(): Progress | null {
    const progress = readJsonFile<Partial<Progress>>(this.#progressFile, () => ({}));
    return progress.libraryId ? (progress as Progress) : null;
  }

  note(progress: Progress): void {
    writeJsonFile(this.#progressFile, progress);
  }

  remove(): Promise<void> {
    return rm(this.folder, { recursive: true, force: true, maxRetries: 3 });
  }
}

/** What a backend has left here that was killed. */
export async function leftStages(): Promise<Stage[]> {
  const entries = await readdir(STAGES_DIR, { withFileTypes: true }).catch(() => []);
  return entries.filter(entry => entry.isDirectory()).map(({ name }) => new Stage(join(STAGES_DIR, name)));
}
