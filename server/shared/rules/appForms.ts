import type { PageDocument } from '../records/apps.ts';

/** What the workbench draws on a composed page. */
export const HOST_COMPONENTS = [
  'ChatPanel',
  'WorkflowBoard',
  'FileList',
  'MarkdownView',
  'MediaView',
  'Form',
] as const;
/** The events at which a page can do something; the other blocks have none. */
export const BLOCK_EVENTS: Partial<Record<string, readonly string[]>> = {
  WorkflowBoard: ['onCompleted'],
  FileList: ['onSelect'],
  Form: ['onSubmit'],
};
/** What an event on such a page can lead to. */
export const ACTIONS = ['runWorkflow', 'chat', 'setProps', 'openUrl', 'requestPermission'] as const;
export const INPUT_TYPES = ['text', 'textarea', 'select'] as const;

/** What the programs of an app can be built for, */
export const RUNTIME_PLATFORMS = ['darwin-arm64', 'darwin-x64', 'win-x64'] as const;
/** how they are started, */
export const PROFILES = ['node', 'python', 'rust', 'generic'] as const;
/** and what for. */
export const KINDS = ['service', 'worker', 'resource', 'one-shot'] as const;

/** Names a program, an outside resource or a port of an app. */
export const RUNTIME_ID = /^[a-z][a-z0-9-]{0,30}$/;
/** Names a workflow of an app. */
export const WORKFLOW_ALIAS = /^[a-z0-9][a-z0-9-]{0,30}$/;

/** A composed page on which nothing stands yet. */
export const emptyPage = (): PageDocument => ({
  version: 1,
  layout: { type: 'rows', children: [{ type: 'MarkdownView', id: 'empty', props: { content: '' } }] },
});
