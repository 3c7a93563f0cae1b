export { viaDirect, viaProxy } from './calls.ts';
export { resolveLitellmBin } from './executable.ts';
export { migrateLlmFormats } from './formatMigration.ts';
export {
  ensureProxy,
  forgetWrittenKeys,
  type GatewayLease,
  getProxyStatus,
  releaseProxy,
  retainProxy,
} from './leases.ts';
export { loadBundledRegistry, registryModelCaps } from './registry.ts';
