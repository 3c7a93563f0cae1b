/** Mini apps: how they are made and changed, what they may do, and how they run. */
export { allow, setWebPermission, webPermissions } from './allow.ts';
export { createContainer } from './authoring/create.ts';
export { hideCredentials, restoreCredentials } from './authoring/credentials.ts';
export { isPublished, publishedApp } from './authoring/line.ts';
export { saveContainer } from './authoring/save.ts';
export * as bridge from './bridge/index.ts';
export { addWorkflow, listWorkflows, removeWorkflow, renewWorkflow } from './changeWorkflows.ts';
export { currentPlatform } from './declaration/index.ts';
export { verify } from './delivery/verify.ts';
export { appPayload, listApps } from './describe.ts';
export { settleFileChanges } from './files/change.ts';
export { openApp, reportOpened } from './opening.ts';
export * as packages from './packages/index.ts';
export * as programs from './programs/index.ts';
export { deleteApp, pauseApp, publish, unpublish } from './publish.ts';
export { readContainer } from './readContainer.ts';
export { listRuns, readRun, runApp } from './runs/index.ts';
export { latest } from './verification/index.ts';
