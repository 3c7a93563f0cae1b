import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';

// The backend's modules fix their data directory while loading: each test file gets a fresh one before that.
const dataDir = mkdtempSync(join(tmpdir(), 'vantrel-test-'));
mkdirSync(join(dataDir, 'config'));
process.env.VANTREL_DATA_DIR = dataDir;
process.env.VANTREL_LOCALE = 'en-US';
delete process.env.MORLITH_API_KEY;

afterAll(() => {
  try {
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 5 });
  } catch (error) {
    // There, a database that is still open stays.
    if (process.platform !== 'win32') throw error;
  }
});
