/** Reads what apps declare, in whatever form it was stored, and never changes it. */
export { getAppInputs, readInputs, sharedKey } from './inputs.ts';
export { normalizeRuntime, primaryProcess } from './runtime.ts';
export { isWebsiteInFrame, normalizeUi } from './ui.ts';
export { formatVersionFor } from './version.ts';
