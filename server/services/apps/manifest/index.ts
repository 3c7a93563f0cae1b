/** Reads what apps declare, in whatever form it was stored, and never changes it. */
export { getAppInputs, readInputs, sharedKey } from './inputs.ts';
export { normalizeRuntime, primaryProcess } from './runtime.ts';
export { isV5Ui, isWebsiteInFrame, normalizeUi } from './ui.ts';
export { formatVersionFor, isV5Runtime } from './version.ts';
