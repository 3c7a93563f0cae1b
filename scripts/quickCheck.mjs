// What can be told in a moment before a change lands; `npm test` checks it too.
import { run, setUp } from './lib/setup.mjs';

await setUp();
const { ok } = await run('node', ['testing/directions.ts']);
process.exit(ok ? 0 : 1);
