import { join } from 'node:path';
import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { PATIENCE } from './testing/patience.ts';

// Node keeps there what it made of each file, for the many processes that the tests start.
process.env.NODE_COMPILE_CACHE ??= join(import.meta.dirname, 'node_modules', '.cache', 'compiled');

/** The browser's tests take the longest and wait the most: the others fill the time beside them. */
class BrowserFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isBrowser = (file: TestSpecification) => Number(file.project.name === 'browser');
    return (await super.sort(files)).sort((a, b) => isBrowser(b) - isBrowser(a));
  }
}

/** What all projects share. */
const patient = { testTimeout: 120_000, hookTimeout: 60_000, expect: { poll: PATIENCE } };

export default defineConfig({
  test: {
    pool: 'forks',
    // Only what fails is worth reading; on a terminal, dots show that it goes on.
    reporters: process.stdout.isTTY ? 'dot' : 'minimal',
    silent: 'passed-only',
    sequence: { sequencer: BrowserFirst },
    projects: [
      {
        test: {
          name: 'backend',
          include: ['{server,gateway,desktop,testing}/**/*.test.ts'],
          setupFiles: ['testing/dataDirectory.ts'],
          ...patient,
        },
      },
      {
        plugins: [vue()],
        test: { name: 'client', include: ['client/**/*.test.ts'], ...patient },
      },
      {
        test: {
          name: 'browser',
          include: ['e2e/**/*.test.ts'],
          // A busy machine now and then misses a notice that passes. `--retry=0` shows such tests.
          retry: 1,
          ...patient,
        },
      },
    ],
  },
});
