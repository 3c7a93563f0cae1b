import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig } from 'vite';

/** The desktop shell. What runs before a page is a script of the same form, and can load nothing else. */
export default defineConfig({
  publicDir: false,
  plugins: [
    {
      name: 'copy-pages-and-pictures',
      writeBundle({ dir = '' }) {
        for (const name of ['splash.html', 'help-offline.html', 'assets']) {
          cpSync(join('desktop', name), join(dir, name), { recursive: true });
        }
      },
    },
  ],
  ssr: { noExternal: true, external: ['@napi-rs/canvas', 'better-sqlite3', 'electron'] },
  build: {
    ssr: true,
    target: 'node24',
    outDir: 'build/desktop',
    emptyOutDir: true,
    sourcemap: true,
    rolldownOptions: {
      input: { main: 'desktop/main.ts', pageBridge: 'desktop/pageBridge.ts' },
      output: { format: 'cjs', entryFileNames: '[name].cjs', chunkFileNames: '[name]-[hash].cjs' },
    },
  },
});
