export { askJson } from './askJson.ts';
export { readBytes, readJson, saveToFile } from './body.ts';
export { CREDENTIAL_HEADERS } from './credentials.ts';
export { describeFault, NOT_HTTPS, OutsideFault, proxyRefusal, retell, rootCause } from './faults.ts';
export { type Fetch, fetchOutside, type OutsideInit } from './fetchOutside.ts';
export { postToModel } from './request.ts';
export { isThisComputer } from './roads.ts';
