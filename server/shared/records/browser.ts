// The browser of a chat: its agent opens, reads and operates web pages, and the user watches, confirms and takes over.

import type { PermissionMode } from './config.ts';

/** What can be seen of the state of an element; what doesn't hold is left out. */
export type ElementState = 'ticked' | 'pressed' | 'selected' | 'open' | 'disabled';

/** Something that can be operated in a page, as its latest snapshot saw it. */
export interface SnapshotElement extends Partial<Record<ElementState, true>> {
  /** Its number, by which the scripts in the page find it. */
  i: number;
  tag: string;
  type: string;
  text: string;
  /** Names the row or the like to which it belongs, where its own text doesn't tell it. */
  in?: string;
  role: string;
  inForm: boolean;
  /** Only the user may type into it. */
  credential: boolean;
  sensitive: boolean;
  editable: boolean;
  multiple: boolean;
  hidden: boolean;
  /** A file input that isn't shown. */
  uploadOnly: boolean;
  inShadow: boolean;
  inFrame: boolean;
  /** What it was: an element that has changed is no longer the one that is meant. */
  fingerprint: string;
}

export interface PageSnapshot<Element = SnapshotElement> {
  url: string;
  title: string;
  version: string;
  /** With which the server answered, if that was a refusal. */
  status?: number;
  /** The page has more elements than are listed. */
  has_more?: true;
  elements: Element[];
}

/** What the page must still be when a request reaches it. */
export interface PageGuards {
  expectedUrl?: string;
  expectedVersion?: string;
  expectedFingerprint?: string;
}

export type ActName = 'click' | 'type' | 'enter' | 'scroll' | 'navigate' | 'upload';

export interface ActRequest extends PageGuards {
  action: ActName;
  /** How agents name an element; the page knows it by its index. */
  ref?: string;
  index?: number;
  selector?: string;
  text?: string;
  dy?: number;
  url?: string;
  /** Absolute paths. */
  files?: string[];
  confirmationToken?: string;
}

export interface ReadRequest extends PageGuards {
  target: 'page' | 'main' | 'element';
  ref?: string;
  index?: number;
  offset: number;
  limit: number;
}

export interface WaitRequest {
  condition: 'element' | 'text' | 'url' | 'stability';
  ref?: string;
  index?: number;
  state?: 'visible' | 'hidden';
  text?: string;
  role?: string;
  url?: string;
  timeout_ms: number;
  stable_ms: number;
  expectedFingerprint?: string;
}

/** What the window of a chat's browser is asked to do. */
export type BrowserOperation =
  | { kind: 'snapshot'; text?: string; role?: string }
  | ({ kind: 'read' } & ReadRequest)
  | ({ kind: 'wait' } & WaitRequest)
  | ({ kind: 'act'; action: ActRequest } & PageGuards);

/** A permission with the user's standing answer for the browser of one chat. */
export interface BrowserPermission {
  id: string;
  group: 'device' | 'actions';
  mode: PermissionMode;
}

/** An act of an agent that waits for the user. */
export interface BrowserConfirmation {
  chatSessionId: string;
  reqId: string;
  description: string;
  action: ActName;
  target: string;
  /** Names without folders. */
  files?: string[];
  version: string;
  /** In milliseconds since 1970. */
  expiresAt: number;
}

export interface BrowserEvents {
  agent_browser_open: { chatSessionId: string; navigationId: string; url: string };
  /** What is to be done is fetched by its id: live events reach everybody. */
  agent_browser_request: {
    chatSessionId: string;
    reqId: string;
    payload: { kind: BrowserOperation['kind']; action?: Partial<ActRequest> };
  };
  agent_browser_confirm: BrowserConfirmation;
  agent_browser_confirm_cancel: { chatSessionId: string; reqId: string };
  agent_browser_cancel: { chatSessionId: string; reqId: string };
  agent_browser_state: { chatSessionId: string; takeover: boolean };
  agent_browser_end: { chatSessionId: string };
  agent_browser_notice: { chatSessionId: string; code: string; permission: string };
}
