/** What the pages of apps ask of the workbench, each time within what the app may do now. */
export { askingApp } from './app.ts';
export { endChatsOf, readChat, startChat } from './chat.ts';
export { findShownFile, storeUpload, useFiles } from './files.ts';
export { queryKnowledge } from './knowledge.ts';
export { actOnPage, reportPageAction } from './pageActions.ts';
export { readPageDocument } from './pageDocument.ts';
export { findPageFile } from './pageFiles.ts';
export { pagePolicy } from './policy.ts';
export { askOwnService } from './service.ts';
export { useStorage } from './storage.ts';
export { runWorkflow, workflowStatus } from './workflow.ts';
