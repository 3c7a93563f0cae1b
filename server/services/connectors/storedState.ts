import { mkdirSync, statSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { isRecord } from '../../shared/isRecord.ts';
import { isDamagedJsonFile, readJsonFile, replaceFile, writeJsonFile } from '../../storage/jsonFile.ts';
import { dictionary } from './dictionary.ts';
import { refusal } from './refusals.ts';

interface Options<State> {
  toText?: (state: State) => string;
  /** Another program changes the file, too: it is read again at each use, and what is changed goes into what is there then. */
  isShared?: boolean;
}

/**
 * A JSON file of one connector, whose content lives in memory. A damaged one stays as it is, and whoever wants to
 * change it is refused: with an empty queue in its place, people would be answered twice.
 */
export class StoredState<State extends object> {
  readonly #file: string;
  readonly #defaults: () => State;
  readonly #toText: (state: State) => string;
  readonly #isShared: boolean;
  #isDamaged = false;
  #state: State;
  /** Which file was read or written last: each writer puts another one in its place. */
  #seen = '';
  /** While work goes on with what is in memory, other programs leave a shared file alone. */
  isHeld = false;

  constructor(
    file: string,
    defaults: () => State,
    { toText = state => JSON.stringify(state, null, 2), isShared = false }: Options<State> = {},
  ) {
    this.#file = file;
    this.#defaults = defaults;
    this.#toText = toText;
    this.#isShared = isShared;
    this.#state = defaults();
    this.read();
  }

  get current(): State {
    this.#catchUp();
    return this.#state;
  }

  set current(state: State) {
    this.#state = state;
  }

  #catchUp(): void {
    if (this.#isShared && !this.isHeld && this.#sign() !== this.#seen) this.read();
  }

  #sign(): string {
    const { ino, mtimeMs, size } = statSync(this.#file, { throwIfNoEntry: false }) ?? {};
    return [ino, mtimeMs, size].join();
  }

  /** Reads the file again, which somebody may have mended. */
  read(): void {
    this.#seen = this.#sign();
    this.#isDamaged = isDamagedJsonFile(this.#file);
    const stored = readJsonFile<Record<string, unknown>>(this.#file, () => ({}));
    const own = this.#defaults() as Record<string, unknown>;
    for (const [name, value] of Object.entries(stored)) {
      const fallback = own[name];
      if (isRecord(fallback)) own[name] = dictionary(withoutEmpty(value));
      else if (!Array.isArray(fallback) || Array.isArray(value)) own[name] = value;
    }
    this.#state = own as State;
  }

  /** What the user is told of a file that can't be read; null for a sound one. */
  get fault(): string | null {
    this.#catchUp();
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
    replaceFile(this.#file, this.#toText(this.#state), { ownerOnly: true });
    this.#seen = this.#sign();
  }

  /** Begins anew; a damaged file is kept under another name. */
  reset(): void {
    this.#state = this.#defaults();
    this.#makeFolder();
    writeJsonFile(this.#file, this.#state, { ownerOnly: true });
    this.#seen = this.#sign();
    this.#isDamaged = false;
  }

  #makeFolder(): void {
    mkdirSync(dirname(this.#file), { recursive: true, mode: 0o700 });
  }

  #refusal() {
    return refusal('damagedFile', { file: basename(this.#file), folder: basename(dirname(this.#file)) });
  }
}

const withoutEmpty = (value: unknown) =>
  Object.fromEntries(Object.entries(isRecord(value) ? value : {}).filter(([, entry]) => entry !== null));
