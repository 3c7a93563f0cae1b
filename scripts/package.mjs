// Makes an installer for the system that it runs on, from a fresh clone too. Options are those of electron-builder.
import { build } from './lib/build.mjs';
import { fail, run, setUp } from './lib/setup.mjs';

await setUp(() => build({ all: true }));
const { ok } = await run('electron-builder', process.argv.slice(2));
if (!ok) fail('The installer could not be made; the reason is above.');
