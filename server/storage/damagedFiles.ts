import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { CONFIG_DIR, DATA_DIR } from '../config.ts';
import { isDamagedJsonFile, isSetAside } from './jsonFile.ts';
import { AGENTS_DIR, parsePersona } from './personas/index.ts';
import { PLANDECKS_DIR } from './plandecks/index.ts';

interface DamagedFile {
  /** What is missing because of it, or that it is a copy of what was damaged before. */
  kind: 'settings' | 'card' | 'agent' | 'copy' | 'memories';
  file: string;
}

interface Look {
  /** Tells whether the file was written since. */
  mark: string;
  isDamaged: boolean;
}

const FOLDERS = [
  { kind: 'settings', folder: CONFIG_DIR, ending: '.json', isDamaged: isDamagedJsonFile },
  { kind: 'card', folder: PLANDECKS_DIR, ending: '.json', isDamaged: isDamagedJsonFile },
  { kind: 'agent', folder: AGENTS_DIR, ending: '.md', isDamaged: isCutPersona },
] as const;

/** The last look at each file: pages ask every few seconds, and there may be a thousand cards. */
let looks = new Map<string, Look>();

/** What is missing because its file can't be read, and what was kept of such files. */
export function damagedFiles(): DamagedFile[] {
  const before = looks;
  looks = new Map();
  const memories = namesIn(DATA_DIR).filter(name => /^vectors\.db\.damaged-.*(?<!-wal|-shm)$/.test(name));
  const others = FOLDERS.flatMap(({ kind, folder, ending, isDamaged }) =>
    namesIn(folder).flatMap((name): DamagedFile[] => {
      const file = join(folder, name);
      if (isSetAside(name)) return [{ kind: 'copy', file }];
      if (!name.endsWith(ending)) return [];
      const look = lookAt(file, isDamaged, before.get(file));
      if (look) looks.set(file, look);
      return look?.isDamaged ? [{ kind, file }] : [];
    }),
  );
  return [...memories.map(name => ({ kind: 'memories' as const, file: join(DATA_DIR, name) })), ...others];
}

function lookAt(file: string, isDamaged: (file: string) => boolean, before?: Look): Look | null {
  try {
    const { mtimeMs, ctimeMs, size } = statSync(file);
    const mark = `${mtimeMs} ${ctimeMs} ${size}`;
    return before?.mark === mark ? before : { mark, isDamaged: isDamaged(file) };
  } catch {
    // It has just gone, or can't be read at the moment.
    return null;
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder).sort();
  } catch {
    return [];
  }
}

/** An empty file, or one that ends in the middle of what is told of the agent; other texts may lie there too. */
function isCutPersona(file: string): boolean {
  const text = readFileSync(file, 'utf8').replaceAll('\0', '').trim();
  return text === '' || (text.startsWith('---') && parsePersona(text) === null);
}
