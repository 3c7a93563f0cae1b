import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig, type Plugin } from 'vite';

/** What the pages of mini apps load: plain scripts, of which one run builds one. */
const scripts: Record<string, { source: string; plugins?: Plugin[] }> = {
  'vnxapp-sdk': { source: 'vnxapp-sdk/index.ts' },
  'vnxapp-runtime/composed': { source: 'vnxapp-runtime/composed.ts', plugins: [addPage()] },
};

/** The page that loads the script, with its styles in it: one request less before it is drawn. */
function addPage(): Plugin {
  const page = join('server', 'public', 'vnxapp-runtime', 'composed');
  return {
    name: 'add-page',
    buildStart() {
      for (const kind of ['html', 'css']) this.addWatchFile(`${page}.${kind}`);
    },
    generateBundle() {
      const styles = readFileSync(`${page}.css`, 'utf8');
      const source = readFileSync(`${page}.html`, 'utf8').replace(
        /<link .*>/,
        () => `<style>${styles}</style>`,
      );
      this.emitFile({ type: 'asset', fileName: 'vnxapp-runtime/composed.html', source });
    },
  };
}

export default defineConfig(({ mode }) => {
  const { source, plugins = [] } = scripts[mode]!;
  return {
    publicDir: false,
    plugins,
    build: {
      target: 'es2023',
      outDir: 'build/public',
      emptyOutDir: false,
      lib: {
        entry: join('server', 'public', source),
        formats: ['iife'],
        name: 'vantrel',
        fileName: () => `${mode}.js`,
      },
    },
  };
});
