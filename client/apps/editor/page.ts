import type { AppInput, PageBlock, PageDocument, PageNode } from '../../../server/shared/records/apps.ts';
import { HOST_COMPONENTS } from '../../../server/shared/rules/appForms.ts';

export type HostType = (typeof HOST_COMPONENTS)[number];

/** The names of their texts in `apps.editor`. */
export const TYPE_TEXTS: Record<HostType, string> = {
  ChatPanel: 'compChatPanel',
  WorkflowBoard: 'compWorkflowBoard',
  FileList: 'compFileList',
  MarkdownView: 'compMarkdownView',
  MediaView: 'compMediaView',
  Form: 'compForm',
};

export const isHostType = (type: unknown): type is HostType => HOST_COMPONENTS.includes(type as HostType);

export const newPage = (title = ''): PageDocument => ({
  version: 1,
  title,
  layout: { type: 'rows', gap: 16, children: [] },
});

/** All nodes of a page in their order; what is no node is left out. */
export function* nodesOf(node: unknown): Generator<PageNode> {
  if (typeof node !== 'object' || !node) return;
  yield node as PageNode;
  const { children } = node as { children?: unknown };
  if (Array.isArray(children)) for (const child of children) yield* nodesOf(child);
}

const isLayout = ({ type }: PageNode): boolean => type === 'rows' || type === 'cols';
const blocksIn = (page: PageDocument): PageBlock[] =>
  [...nodesOf(page.layout)].filter((node): node is PageBlock => !isLayout(node));

/** The blocks of a page that is a plain column of the workbench's own; null for one that only its text can change. */
export function columnOf({ layout }: PageDocument): PageBlock[] | null {
  if (layout?.type !== 'rows' || !('children' in layout) || !Array.isArray(layout.children)) return null;
  const isPlain = layout.children.every(node => isHostType(node?.type));
  return isPlain ? (layout.children as PageBlock[]) : null;
}

/** A new field for a form that has these. */
export function newField(fields: { key: string }[]): AppInput {
  let n = fields.length + 1;
  while (fields.some(({ key }) => key === `field${n}`)) n += 1;
  return { key: `field${n}`, label: `Field ${n}`, type: 'text', required: false };
}

export const topicField = (label: string): AppInput => ({
  key: 'topic',
  label,
  type: 'textarea',
  required: true,
});

const newProps = (type: HostType, fieldLabel: string): Record<string, unknown> =>
  ({
    ChatPanel: { agent: '', placeholder: '' },
    WorkflowBoard: { showOutput: true, workflow: '' },
    FileList: { path: '.' },
    MarkdownView: { content: '' },
    MediaView: { src: '' },
    Form: { fields: [topicField(fieldLabel)], submitLabel: '' },
  })[type];

/** A block that fits into the page; a form runs the first workflow, if there is one. */
export function newBlock(
  page: PageDocument,
  type: HostType,
  { fieldLabel, hasWorkflow }: { fieldLabel: string; hasWorkflow: boolean },
): PageBlock {
  const taken = new Set(blocksIn(page).map(({ id }) => id));
  const draw = () => `${type.toLowerCase()}-${crypto.randomUUID().slice(0, 8)}`;
  let id = draw();
  while (taken.has(id)) id = draw();
  const block: PageBlock = { type, id, props: { title: '', ...newProps(type, fieldLabel) } };
  if (type === 'Form' && hasWorkflow) bindForm(block, '');
  return block;
}

export const fieldsOf = ({ props }: PageBlock): AppInput[] =>
  Array.isArray(props?.fields) ? (props.fields as AppInput[]) : [];

/** The workflow that a form runs: empty for the first, undefined for none. */
export function targetOf({ on }: PageBlock): string | undefined {
  const submit = on?.onSubmit;
  return submit?.action === 'runWorkflow' ? (submit.target ?? '') : undefined;
}

/** Has a form run a workflow with what is filled in. */
export function bindForm(block: PageBlock, target: string): void {
  const inputs = fieldsOf(block)
    .filter(({ key }) => key)
    .map(({ key }) => [key, `{{${block.id}.values.${key}}}`]);
  block.on = {
    ...block.on,
    onSubmit: { action: 'runWorkflow', target, inputs: Object.fromEntries(inputs) },
  };
}

/** To the gap before the block `to`, as they stand now; answers whether anything has moved. */
export function moveBlock(blocks: PageBlock[], from: number, to: number): boolean {
  const isPlace = (at: number, last: number) => Number.isInteger(at) && at >= 0 && at <= last;
  if (!isPlace(from, blocks.length - 1) || !isPlace(to, blocks.length)) return false;
  if (to === from || to === from + 1) return false;
  const [block] = blocks.splice(from, 1);
  blocks.splice(from < to ? to - 1 : to, 0, block!);
  return true;
}

export interface PageFault {
  /** Its text in `apps.editor`. */
  text: 'issueEmptyLayout' | 'issueNoId' | 'issueNoAgent' | 'issueFieldKey';
  type: string;
}

/** Whether a field of a form has no key, or that of another one. */
export function hasKeyFault(fields: AppInput[]): boolean {
  const keys = fields.map(({ key }) => key?.trim());
  return keys.some(key => !key) || new Set(keys).size < keys.length;
}

/** What keeps a page from being saved, the first of it. */
export function faultOfPage({ layout }: PageDocument): PageFault | null {
  const ids = new Set<string>();
  for (const node of nodesOf(layout)) {
    const { type } = node;
    if (isLayout(node)) {
      if (!('children' in node) || !node.children?.length) return { text: 'issueEmptyLayout', type };
      continue;
    }
    const block = node as PageBlock;
    if (!block.id || ids.has(block.id)) return { text: 'issueNoId', type };
    ids.add(block.id);
    if (type === 'ChatPanel' && !String(block.props?.agent ?? '').trim())
      return { text: 'issueNoAgent', type };
    if (type === 'Form' && hasKeyFault(fieldsOf(block))) return { text: 'issueFieldKey', type };
  }
  return null;
}

/** The agents that a page talks to. */
export const agentsOf = (page: PageDocument): string[] =>
  blocksIn(page)
    .filter(({ type }) => type === 'ChatPanel')
    .map(({ props }) => String(props?.agent ?? ''))
    .filter(Boolean);

/** Without workflows a form runs nothing. */
export function unbindForms(page: PageDocument): void {
  for (const block of blocksIn(page)) {
    if (block.type === 'Form' && targetOf(block) !== undefined) delete block.on!.onSubmit;
  }
}

/** Keeps forms and boards with their workflows when those get other names. A form whose workflow has left runs none. */
export function renameWorkflows(page: PageDocument, names: Map<string, string | null>): void {
  for (const block of blocksIn(page)) {
    const target = targetOf(block);
    const shown = block.type === 'WorkflowBoard' ? String(block.props?.workflow ?? '') : undefined;
    if (target !== undefined && names.has(target)) {
      const name = names.get(target);
      if (typeof name === 'string') bindForm(block, name);
      else delete block.on!.onSubmit;
    }
    if (shown !== undefined && names.has(shown)) block.props!.workflow = names.get(shown) ?? '';
  }
}
