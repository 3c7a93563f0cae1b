// Starts the workbench from a fresh clone: installs, builds what is stale, starts the backend, opens the page.
import { build } from './lib/build.mjs';
import { setUp } from './lib/setup.mjs';
import { openWorkbench } from './lib/workbench.mjs';

await openWorkbench(() => setUp(build));
