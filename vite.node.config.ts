import { cpSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { defineConfig, type Plugin } from 'vite';

/** Libraries with native parts or data files of their own stay in node_modules. */
const external = [
  '@napi-rs/canvas',
  'better-sqlite3',
  'onnxruntime-node',
  'pdfjs-dist',
  'sqlite-vec',
  'tesseract.js',
];

/** What runs beside the backend, in a thread or a process of its own: at the same place as in the source. */
const programs = [
  'runtime/embeddings/program',
  'services/apps/delivery/cleanRoomWorker',
  'services/apps/disk/thread',
  'services/connectors/weixin/tool/vnx-weixin',
  'services/knowledge/reading/program/main',
  'services/knowledge/store/thread',
  'services/mail/helper/thread',
];

/** Folders that the backend reads at run time, at the same place below its own folder as in the source. */
const dataFolders = ['default-skills', 'routes/default-agents', 'data'];

function copyDataFolders(): Plugin {
  return {
    name: 'copy-data-folders',
    closeBundle() {
      for (const folder of dataFolders) {
        const source = join('server', folder);
        if (existsSync(source)) cpSync(source, join('build', folder), { recursive: true });
      }
    },
  };
}

/** Imported as a module, `node:http` loads all it has, a second HTTP client included: 20 ms of every start. */
function takeHttpAsItIs(): Plugin {
  return {
    name: 'take-http-as-it-is',
    renderChunk: code => {
      const source = /^import \{(.*)\} from "node:http";$/m;
      const destructured = (_line: string, names: string) =>
        `const {${names.replaceAll(' as ', ': ')}} = process.getBuiltinModule("node:http");`;
      return source.test(code) ? { code: code.replace(source, destructured), map: null } : null;
    },
  };
}

export default defineConfig({
  publicDir: false,
  plugins: [copyDataFolders(), takeHttpAsItIs()],
  // A large table is read much faster as JSON than as code: 6 ms of every start for the types of files alone.
  json: { stringify: true, namedExports: false },
  ssr: { noExternal: true, external },
  build: {
    ssr: true,
    target: 'node24',
    outDir: 'build',
    // build/ may also hold the database of a backend that was started there without a data directory.
    emptyOutDir: false,
    sourcemap: true,
    rolldownOptions: {
      input: {
        server: 'server/main.ts',
        ...Object.fromEntries(programs.map(program => [program, `server/${program}.ts`])),
      },
      // Chunks lie beside the entry, so that a module finds the data folders from its own folder.
      output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
    },
  },
});
