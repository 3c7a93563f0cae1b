import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig } from 'vite';
import { modelRegistry } from './gateway/modelRegistry.ts';

/** The model gateway: a program in a folder of its own that needs nothing but Node. The caller names the folder. */
export default defineConfig({
  publicDir: false,
  plugins: [
    {
      name: 'copy-launcher',
      writeBundle: ({ dir = '' }) => cpSync('gateway/vantrel-litellm', join(dir, 'vantrel-litellm')),
    },
    {
      name: 'write-model-registry',
      generateBundle() {
        // Where the backend looks for it beside any gateway program.
        const fileName = '_internal/litellm/model_prices_and_context_window_backup.json';
        this.emitFile({ type: 'asset', fileName, source: JSON.stringify(modelRegistry) });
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
