// Starts the workbench as a desktop application, from a fresh clone too.
import { build } from './lib/build.mjs';
import { fetchElectron, openDesktop } from './lib/desktop.mjs';
import { setUp } from './lib/setup.mjs';

await setUp(async () => {
  await build();
  await fetchElectron();
});
openDesktop();
