// What the page of a mini app and the workbench that shows it say to each other, over a channel of their own.

import type { EffectiveGrants } from './appPermissions.ts';
import type { AppCheck, PageDocument } from './apps.ts';

/** The only message over the window: the page announces itself and hands over the host's end of the channel. */
export interface PageReady {
  ns: 'vnxapp';
  method: 'ready';
}

/** What the page asks for. */
export interface PageRequest {
  ns: 'vnxapp';
  id: string;
  method: string;
  args: Record<string, unknown>;
}

/** What it says about itself. */
export type PageReport = { ns: 'vnxapp'; type: 'ui-status'; status: RenderStatus } | EditorMessage;

export interface RenderStatus {
  /** Whether all of the page could be drawn. */
  loaded: boolean;
  /** Whether it has got its document. */
  bridgeReady: boolean;
  errors: string[];
}

/** What the user does on the canvas of the editor, which changes the page and shows it again. */
export type EditorMessage = { ns: 'vnxapp-editor' } & EditorAction;

export type EditorAction =
  | { type: 'select'; id: string }
  /** Where the components of the page lie, from its top, in pixels. */
  | { type: 'layout'; blocks: { top: number; bottom: number }[] }
  | { type: 'add'; componentType: string; index: number }
  /** To the gap before the component `targetIndex`, as they stand now. */
  | { type: 'move'; sourceIndex: number; targetIndex: number };

/** What the host says. */
export type HostMessage = HostInit | HostTheme | HostLook | HostQuestion | HostReturn | HostChunk | HostReply;

export interface HostInit {
  ns: 'vnxapp';
  type: 'init';
  payload: InitPayload;
}

/** The workbench wears other colours now. */
export interface HostTheme {
  ns: 'vnxapp';
  type: 'theme';
  theme: Record<string, string>;
}

/** The app is proven: the page says what of this is there, as `PageFinding[]` over the port that comes along. */
export interface HostLook {
  ns: 'vnxapp';
  type: 'look';
  checks: AppCheck[];
}

/**
 * Over the port that comes along, the page says what is wrong with it, as `PageFault[]`, or whether there is something on
 * it that its user has typed.
 */
export interface HostQuestion {
  ns: 'vnxapp';
  type: 'inspect' | 'typed';
}

/** Another page had taken the keyboard: it is back, for the field in which the user was. */
export interface HostReturn {
  ns: 'vnxapp';
  type: 'go-on';
}

/** What its user would notice at once. */
export type PageFault =
  /** Empty: one in the page itself, or what it imports. */
  | { type: 'missing'; script: string }
  /** Nobody has caught it. */
  | { type: 'error'; message: string; script: string | null }
  /** It lacks the permission to fetch anything. */
  | { type: 'refused'; address: string }
  | { type: 'blank' };

/** All of an answer so far. */
export interface HostChunk {
  ns: 'vnxapp';
  id: string;
  chunk: unknown;
}

export type HostReply = { ns: 'vnxapp'; id: string } & (
  | { ok: true; result: unknown }
  | { ok: false; error?: { code?: string; message?: string } }
);

export interface InitPayload {
  app: { id: string; title: string };
  permissions: EffectiveGrants | null;
  theme: Record<string, string>;
  locale: string;
  /** The document of a composed page, or why there is none. */
  schema?: PageDocument | { __error: string };
  /** The page is tried out before it is saved: nothing that it asks for really happens. */
  draft?: boolean;
  /** The texts of a draft's own components, by their files. */
  componentSources?: Record<string, string>;
  /** The page is the canvas of the editor, */
  editor?: boolean;
  /** in which this block is selected. */
  selected?: string;
}

/** How a workflow of the app stands, as its page is told. */
export interface WorkflowState {
  /** `idle` before the first run. */
  status: string;
  currentStep: number;
  totalSteps: number;
  steps: { order: number; title: string; status: string }[];
  output: string | null;
  /** Why the run failed. */
  error?: string | null;
  /** False for an app without a workflow. */
  workflowConfigured?: boolean;
}

export interface FileEntry {
  name: string;
  type: 'dir' | 'file';
  /** In bytes; null for a folder. */
  size: number | null;
}

export interface KnowledgeFinding {
  title: string;
  snippet: string;
  /** `library`, `kb`, or one of them with a colon and an id. */
  source: string;
}

/** What the app's own program answers. */
export interface ServiceAnswer {
  status: number;
  contentType: string;
  body: unknown;
}
