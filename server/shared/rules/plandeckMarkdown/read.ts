/*
 * Turns the Markdown of a plan deck into a card in one pass over its lines, and notes in a layout
 * where each part stands. `## ` headings choose the section, and `readLine` hands a line to what
 * reads that section: resources and workflow have readers of their own that fill their lists as
 * they go, while app inputs and conventions are gathered as blocks and parsed when the next
 * heading, or the end, closes them. An open field may claim a line first, which then counts as
 * neither heading nor fence.
 */
import type { Plandeck } from '../../records/plandecks.ts';
import { _parseAppInputs, splitList } from './appInputs.ts';
import { _parseConventionsBlock } from './conventions.ts';
import { asTyped } from './description.ts';
import { createFields, type Fields } from './fields.ts';
import { type Line, linesOf } from './lines.ts';
import { createResourceReader } from './resources.ts';
import { createWorkflowReader } from './workflow.ts';

export type Section = 'description' | 'resources' | 'appInputs' | 'workflow' | 'conventions' | 'other';

/** What a heading contains that begins a section; the first that fits decides. */
const HEADINGS: [Section, RegExp][] = [
  ['resources', /resource|资源/],
  ['appInputs', /app inputs|输入项/],
  ['workflow', /workflow|工作流|步骤/],
  ['conventions', /convention|约定|输出要求/],
  ['description', /purpose|目的|描述|任务/],
];

type ConventionPart = keyof Plandeck['conventions'];

/**
 * Tested in this order against the whole line in small letters. The Chinese patterns aren't bound
 * to the beginning, so `### 输入约定` fits by the `## 输入` in it.
 */
const CONVENTIONS: [ConventionPart, RegExp][] = [
  ['input', /^### input|## 输入|input conventions/],
  ['output', /^### output|## 输出|output conventions/],
  ['errorHandling', /^### error|## 错误/],
];

/** Lines from one up to another, which isn't part of it any more. */
export interface Place {
  from: number;
  to: number;
}

/** Where in a text things stand, for those who change them there. */
export interface Layout {
  /** Without the fences around it. */
  frontMatter?: Place;
  title?: number;
  description: number[];
  /** Each with its heading. */
  sections: (Place & { section: Section })[];
  /** Where each item begins. */
  resources: number[];
  workflow: number[];
  appInputs?: Place;
  conventions: Partial<Record<ConventionPart, Place>>;
}

/** A card as it stands in its Markdown, by whomever it was written; there is no text that it can't read. */
export const parsePlandeckMd = (markdown: string): Plandeck => readPlandeckMd(markdown).card;

export function readPlandeckMd(markdown: string): { card: Plandeck; layout: Layout } {
  const lines = linesOf(markdown);
  const resources = createResourceReader();
  const workflow = createWorkflowReader();
  const card: Plandeck = {
    id: '',
    name: '',
    description: '',
    category: 'general',
    agent: '',
    tags: [],
    version: 'v1.0',
    appInputs: [],
    resources: resources.resources,
    workflow: workflow.workflow,
    conventions: { input: [], output: [], errorHandling: [] },
  };
  // The lists of the two readers are shared, not copied, so they fill up here while the lines are
  // read.
  const layout: Layout = {
    description: [],
    sections: [],
    resources: resources.starts,
    workflow: workflow.starts,
    conventions: {},
  };
  let section: Section = 'description';
  let isFrontMatter = false;
  let isComment = false;
  // One set of fields serves three sections, since a `## ` heading that opens a section ends it;
  // the description has none, so no field claims lines there.
  const labels = createFields();
  const fieldsIn: Partial<Record<Section, Fields>> = {
    resources: resources.fields,
    workflow: workflow.fields,
    appInputs: labels,
    conventions: labels,
    other: labels,
  };

  /** What is read as a whole, as soon as the next heading ends it. */
  const blocks = new Map<string, { from: number; take: (place: Place, text: string) => void }>();
  let isHeaded = false;

  function endBlocks(to: number): void {
    for (const { from, take } of blocks.values()) {
      const text = lines.slice(from, to).map(({ raw }) => raw);
      take({ from, to }, text.join('\n'));
    }
    blocks.clear();
    isHeaded = false;
  }

  function readLine(line: Line): void {
    const { at, text } = line;
    if (section === 'description') {
      // Notes of those who write the file are no part of what the card says.
      const isNote = isComment || text.startsWith('<!--');
      // A note over several lines lasts until one contains `-->`; that line is left out as well.
      isComment = isNote && !text.includes('-->');
      if (isNote || !text || text.startsWith('#')) return;
      card.description += (card.description && '\n') + asTyped(text);
      layout.description.push(at);
    } else if (section === 'resources') {
      resources.read(line);
    } else if (section === 'workflow') {
      workflow.read(line);
    } else if (text) {
      const isLabel = labels.holds(line) || (labels.read(line) !== null && isHeaded);
      if (section === 'appInputs') beginAppInputs(line);
      else if (section === 'conventions' && !isLabel) beginConventions(line);
    }
  }

  function beginAppInputs({ at, text }: Line): void {
    if (layout.appInputs || text.startsWith('#')) return;
    // Holds until the next heading gives the real end; being set, it also keeps later lines from
    // beginning the block again.
    layout.appInputs = { from: at, to: lines.length };
    const take = (place: Place, told: string) => {
      layout.appInputs = place;
      card.appInputs = _parseAppInputs(told);
    };
    blocks.set('appInputs', { from: at, take });
  }

  function beginConventions({ at, text }: Line): void {
    const part = CONVENTIONS.find(([, pattern]) => pattern.test(text.toLowerCase()))?.[0];
    if (!part) return;
    labels.end();
    isHeaded = text.startsWith('#');
    const take = (place: Place, told: string) => {
      layout.conventions[part] = place;
      card.conventions[part] = _parseConventionsBlock(told);
    };
    // The line that names the part stays out of its text, unlike the first line of the app inputs.
    blocks.set(part, { from: at + 1, take });
  }

  for (const line of lines) {
    const { at, text } = line;
    // In a longer value, `# x` or `---` is text; without this check first it would end blocks or
    // be taken for a title or a fence.
    const isFieldText = !isFrontMatter && fieldsIn[section]?.holds(line);
    if (text.startsWith('#') && !isFieldText) endBlocks(at);
    if (isFieldText) {
      readLine(line);
    } else if (text === '---') {
      if (isFrontMatter) layout.frontMatter!.to = at;
      // Inside front matter the fence always closes it; outside, it opens one only if a key line
      // such as `id: x` comes next.
      isFrontMatter = !isFrontMatter && beginsFrontMatter(line);
      if (isFrontMatter) layout.frontMatter = { from: at + 1, to: lines.length };
    } else if (isFrontMatter) {
      readFrontMatter(card, text);
    } else if (text.startsWith('# ')) {
      // A name from the front matter wins: with `name: A` above `# B` the card is called A, yet
      // the layout still notes the line of B.
      card.name ||= text.slice(2).trim();
      layout.title ??= at;
    } else if (text.startsWith('## ')) {
      const heading = text.slice(3).toLowerCase();
      section = HEADINGS.find(([, pattern]) => pattern.test(heading))?.[0] ?? 'other';
      isComment = false;
      const last = layout.sections.at(-1);
      if (last) last.to = at;
      layout.sections.push({ section, from: at, to: lines.length });
      for (const fields of Object.values(fieldsIn)) fields.end();
    } else {
      readLine(line);
    }
  }
  endBlocks(lines.length);
  return { card, layout };
}

/** Elsewhere the same line is a rule between two paragraphs, and what follows it must not get lost. */
const beginsFrontMatter = ({ next }: Line): boolean => /^[a-z][\w-]*:/i.test(next?.text ?? '');

function readFrontMatter(card: Plandeck, text: string): void {
  // A listed key with nothing behind it still counts: `category:` replaces the default `general`
  // with an empty text. Other keys are passed over.
  const [, key, value] = /^(id|name|category|agent|version|tags):(.*)$/.exec(text) ?? [];
  if (key === 'tags') card.tags = splitList(value!);
  else if (key) card[key as 'id' | 'name' | 'category' | 'agent' | 'version'] = value!.trim();
}
