import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig } from 'vite';

/** The model gateway: a program in a folder of its own that needs nothing but Node. The caller names the folder. */
export default defineConfig({
  publicDir: false,
  plugins: [
    {
      name: 'copy-launcher-and-registry',
      writeBundle({ dir = '' }) {
        cpSync('gateway/vantrel-litellm', join(dir, 'vantrel-litellm'));
        // What the backend knows of models until it has fetched more; it looks for it beside the program.
        cpSync('gateway/_internal', join(dir, '_internal'), { recursive: true });
      },
    },
  ],
  ssr: { noExternal: true },
  build: {
    ssr: true,
    target: 'node24',
    emptyOutDir: true,
    rolldownOptions: {
      input: { gateway: 'gateway/index.ts' },
      // As a CommonJS script it starts in half the time.
      output: { format: 'cjs', entryFileNames: '[name].cjs', chunkFileNames: '[name]-[hash].cjs' },
    },
  },
});
