import type { Factory } from '../state.ts';
import { ChatPanel } from './chatPanel.ts';
import { FileList } from './fileList.ts';
import { Form } from './form.ts';
import { MarkdownView } from './markdownView.ts';
import { MediaView } from './mediaView.ts';
import { WorkflowBoard } from './workflowBoard.ts';

const ofWorkbench = { ChatPanel, WorkflowBoard, FileList, MarkdownView, MediaView, Form };

/** What the editor offers. */
export const EDITOR_COMPONENT_TYPES = Object.keys(ofWorkbench);

/** All that a page may consist of; the app's own are added as `custom:` and their name. */
export const COMPONENTS = new Map<string, Factory>(Object.entries(ofWorkbench));
