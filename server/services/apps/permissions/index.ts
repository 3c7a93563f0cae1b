/** What an app may do: what it asks for, within that what its user has chosen, and whether it keeps to that. */
export { checkAgent } from './agents.ts';
export { mergeDeclaredGrants, updateWebPermission } from './change.ts';
export { checkBrowser, checkWebAction, knowledgeDocScope, knowledgeScope } from './checks.ts';
export { effectiveGrants, listWebPermissions } from './effective.ts';
export { checkFs, findPlace, placesOfFolders, placesToWrite } from './files.ts';
export { mergeGrants } from './merge.ts';
export { reconcileGrants } from './reconcile.ts';
export { refusedAgain, refusedOf } from './refused.ts';
