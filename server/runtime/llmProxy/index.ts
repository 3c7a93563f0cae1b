export { resolveLitellmBin } from '../../shared/programs/gatewayProgram.ts';
export { viaDirect, viaProxy } from './calls.ts';
export { migrateLlmFormats } from './formatMigration.ts';
export {
  ensureProxy,
  forgetWrittenKeys,
  type GatewayLease,
  getProxyStatus,
  releaseProxy,
  retainProxy,
} from './leases.ts';
export { modelString } from './modelString.ts';
export { registryModelCaps } from './registry.ts';
