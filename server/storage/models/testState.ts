import { join } from 'node:path';
import { DATA_DIR } from '../../config.ts';
import type { ModelsConfig } from '../../shared/records/models.ts';
import { readJsonFile, writeJsonFile } from '../jsonFile.ts';
import { mapEntries } from './modelsFile.ts';

/** Apart from the model list, so that a test doesn't restart the gateway under running answers. */
export const TEST_STATE_FILE = join(DATA_DIR, '.model-test-state.json');

type TestState = Record<string, { failed: boolean; at: string }>;

const loadTestState = () => readJsonFile<TestState>(TEST_STATE_FILE, () => ({}));

/** A copy in which every tested model says how its last test ended. */
export function applyTestState(config: ModelsConfig): ModelsConfig {
  const tests = loadTestState();
  return mapEntries(config, entry => {
    const test = entry.id ? tests[entry.id] : undefined;
    return test ? { ...entry, lastTestFailed: test.failed } : { ...entry };
  });
}

export function recordTestResult(id: string | undefined, failed: boolean): void {
  if (!id) return;
  writeJsonFile(TEST_STATE_FILE, { ...loadTestState(), [id]: { failed, at: new Date().toISOString() } });
}
