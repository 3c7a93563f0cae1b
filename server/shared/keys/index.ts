/** What keys and passwords look like, and texts without them. */
export { envWithoutKeys, isEnvFile, isKeyLike } from './envKeys.ts';
export { hideKeys } from './hideKeys.ts';
export { isPasswordLike } from './passwords.ts';
export { findTokens, TOKENS } from './tokens.ts';
export { withoutKeys } from './withoutKeys.ts';
