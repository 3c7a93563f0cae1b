// The rules that every device and the company's server keep alike, so that all of them come to the same state.

export { canonicalStringify } from './canonical.ts';
export { assertAcceptedFact, createFact, factContentHash, PROTOCOL_VERSION } from './facts.ts';
export {
  COLLECTIONS,
  type Collection,
  createProjection,
  judgeFact,
  projectFact,
  type RecordChange,
  type TwinState,
} from './projection/index.ts';
export { TwinProtocolError } from './protocolError.ts';
export { assertShellRelease, createShellRelease } from './releases.ts';
export { previewShellUpgrade } from './upgrade/index.ts';
export { versionAtLeast } from './versions.ts';
