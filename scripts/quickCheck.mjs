// What can be told in a moment before a change lands; `npm test` checks it too.
import { findWrongDirections } from '../testing/directions.ts';
import { root } from './lib/setup.mjs';

const wrong = findWrongDirections(root);
for (const fault of wrong) console.error(fault);
process.exit(wrong.length > 0 ? 1 : 0);
