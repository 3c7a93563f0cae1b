/*
 * Rebuilds every target, however new, once the libraries are in place.
 */
import { build } from './lib/build.mjs';
import { setUp } from './lib/setup.mjs';

await setUp(() => build({ all: true }));
console.log(
  'Built the page (client/dist), the backend (build), the desktop shell (build/desktop) and the model gateway (litellm-dist).',
);
