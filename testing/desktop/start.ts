// Starts an application as Electron would: the options and the lines printed are those that test drivers rely on.
import { mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { open as openInspector } from 'node:inspector';
import { createRequire, registerHooks } from 'node:module';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { passForElectron } from './identity.ts';

passForElectron('browser');
const url = pathToFileURL(join(import.meta.dirname, 'module.ts')).href;
registerHooks({
  resolve(name, context, next) {
    if (name === 'electron') return { url, format: 'module-typescript', shortCircuit: true };
    return next(name === 'original-fs' ? 'node:fs' : name, context);
  },
});
const { app } = await import('./app.ts');

const given: string[] = [];
const preloaded: string[] = [];
for (let args = process.argv.slice(2); args.length > 0; args = args.slice(1)) {
  const [arg = '', next = ''] = args;
  const [, name = '', value = ''] = /^--([^=]+)=?(.*)/.exec(arg) ?? [];
  if (arg === '-r') {
    preloaded.push(next);
    args = args.slice(1);
  } else if (name === 'inspect') openInspector(Number(value) || 0);
  else if (name) app.commandLine.appendSwitch(name, value);
  else given.push(arg);
}
process.argv = [process.execPath, ...given];
for (const file of preloaded) createRequire(import.meta.url)(file);

const root = given[0] ? resolve(given[0]) : unpack(join(process.resourcesPath, 'app.asar'));
let entry = root;
if (statSync(root).isDirectory()) {
  const manifest = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  entry = join(root, manifest.main);
  app.describe(root, manifest);
}
await import(pathToFileURL(entry).href);
await app.start();

/** Node can't read the archive of a packed application, so it gets a folder that looks like it. */
function unpack(archive: string): string {
  const folder = join(app.getPath('userData'), 'app.asar');
  rmSync(folder, { recursive: true, force: true });
  rmSync(`${folder}.unpacked`, { force: true });
  symlinkSync(`${archive}.unpacked`, `${folder}.unpacked`);
  // The tests name the file whose libraries may be used: beside a packed application there are none.
  const { extractFile, listPackage, statFile } = createRequire(process.env.ELECTRON_TOOLS!)('@electron/asar');
  for (const path of listPackage(archive, { isPack: false })) {
    const entry = statFile(archive, path.slice(1));
    if ('files' in entry) mkdirSync(join(folder, path), { recursive: true });
    else if (entry.unpacked) symlinkSync(join(`${folder}.unpacked`, path), join(folder, path));
    else writeFileSync(join(folder, path), extractFile(archive, path.slice(1)));
  }
  return folder;
}
