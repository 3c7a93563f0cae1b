import { mkdirSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { isRecord } from '../../shared/isRecord.ts';
import { isDamagedJsonFile, readJsonFile, replaceFile, writeJsonFile } from '../../storage/jsonFile.ts';
import { dictionary } from './dictionary.ts';
import { refuse } from './refusals.ts';

/**
 * A JSON file of one connector, whose content lives in memory. A damaged one stays as it is, and whoever wants to
 * change it is refused: with an empty queue in its place, people would be answered twice.
 */
export class StoredState<State extends object> {
  readonly #file: string;
  readonly #defaults: () => State;
  readonly #toText: (state: State) => string;
  #isDamaged = false;
  current: State;

  constructor(
    file: string,
    defaults: () => State,
    toText = (state: State) => JSON.stringify(state, null, 2),
  ) {
    this.#file = file;
    this.#defaults = defaults;
    this.#toText = toText;
    this.current = defaults();
    this.read();
  }

  /** Reads the file again, which somebody may have mended. */
  read(): void {
    this.#isDamaged = isDamagedJsonFile(this.#file);
    const stored = readJsonFile<Record<string, unknown>>(this.#file, () => ({}));
    const own = this.#defaults() as Record<string, unknown>;
    for (const [name, value] of Object.entries(stored)) {
      const fallback = own[name];
      if (isRecord(fallback)) own[name] = dictionary(withoutEmpty(value));
      else if (!Array.isArray(fallback) || Array.isArray(value)) own[name] = value;
    }
    this.current = own as State;
  }

  /** What the user is told of a file that can't be read; null for a sound one. */
  get fault(): string | null {
    return this.#isDamaged ? this.#refusal().message : null;
  }

  /** Gives a damaged file that somebody has mended another chance. */
  expectSound(): void {
    if (this.#isDamaged) this.read();
    if (this.#isDamaged) throw this.#refusal();
  }

  save(): void {
    if (this.#isDamaged) throw this.#refusal();
    this.#makeFolder();
    replaceFile(this.#file, this.#toText(this.current), { ownerOnly: true });
  }

  /** Begins anew; a damaged file is kept under another name. */
  reset(): void {
    this.current = this.#defaults();
    this.#makeFolder();
    writeJsonFile(this.#file, this.current, { ownerOnly: true });
    this.#isDamaged = false;
  }

  #makeFolder(): void {
    mkdirSync(dirname(this.#file), { recursive: true, mode: 0o700 });
  }

  #refusal() {
    return refuse('damagedFile', { file: basename(this.#file), folder: basename(dirname(this.#file)) });
  }
}

const withoutEmpty = (value: unknown) =>
  Object.fromEntries(Object.entries(isRecord(value) ? value : {}).filter(([, entry]) => entry !== null));
