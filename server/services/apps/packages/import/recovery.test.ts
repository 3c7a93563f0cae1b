/*
 * Runs an import recovery on real files below DATA_DIR, first undone by rollback or by
 * undoCutImports, then stored, and compares what lies in both folders afterwards.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { DATA_DIR } from '../../../../config.ts';
import { initDb } from '../../../../models/db.ts';
import { _createImportRecovery, undoCutImports } from './recovery.ts';

beforeAll(() => initDb());

test.each(['a failure', 'a sudden end'])(
  'what was set aside is back after %s, and stays aside otherwise',
  async end => {
    const [folder, aside] = [end, `${end}, aside`].map(name => join(DATA_DIR, 'app-data', name)) as [
      string,
      string,
    ];
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'kv.json'), 'old');
    const begin = async () => {
      const recovery = _createImportRecovery();
      await recovery.setAside(folder, aside);
      // The folder was noted by setAside already, so this adds no second entry and copies nothing.
      await recovery.captureWrite(folder);
      mkdirSync(folder);
      await recovery.replace(join(folder, 'ui'), staging => mkdirSync(staging));
      return recovery;
    };

    const failing = await begin();
    expect(readFileSync(join(aside, 'kv.json'), 'utf8')).toBe('old');
    if (end === 'a failure') {
      await failing.rollback();
      await failing.cleanup();
    } else await undoCutImports();
    expect([readdirSync(folder), existsSync(aside)]).toEqual([['kv.json'], false]);

    // The same paths serve again, which works only because the first round put everything back.
    const succeeding = await begin();
    // Once stored, undoCutImports skips the rollback and just removes the recovery folder.
    succeeding.store();
    await undoCutImports();
    expect([readdirSync(folder), readdirSync(aside)]).toEqual([['ui'], ['kv.json']]);
    expect(readdirSync(DATA_DIR).filter(name => name.startsWith('.vnxapp'))).toEqual([]);
  },
);
