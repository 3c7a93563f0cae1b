import type { Plandeck } from '../../records/plandecks.ts';
import { _parseAppInputs, splitList } from './appInputs.ts';
import { _parseConventionsBlock } from './conventions.ts';
import { type Line, linesOf } from './lines.ts';
import { createResourceReader } from './resources.ts';
import { createWorkflowReader } from './workflow.ts';

type Section = 'description' | 'resources' | 'appInputs' | 'workflow' | 'conventions' | 'other';

/** What a heading contains that begins a section; the first that fits decides. */
const HEADINGS: [Section, RegExp][] = [
  ['resources', /resource|资源/],
  ['appInputs', /app inputs|输入项/],
  ['workflow', /workflow|工作流|步骤/],
  ['conventions', /convention|约定|输出要求/],
  ['description', /purpose|目的|描述|任务/],
];

const CONVENTIONS: [keyof Plandeck['conventions'], RegExp][] = [
  ['input', /^### input|## 输入|input conventions/],
  ['output', /^### output|## 输出|output conventions/],
  ['errorHandling', /^### error|## 错误/],
];

/** A card as it stands in its Markdown, by whomever it was written; there is no text that it can't read. */
export function parsePlandeckMd(markdown: string): Plandeck {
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
  let section: Section = 'description';
  let isFrontMatter = false;
  let hasAppInputs = false;

  const belowUntilHeading = (start: number) => {
    const length = lines.slice(start).findIndex(({ text }) => text.startsWith('#'));
    const block = lines.slice(start, length < 0 ? undefined : start + length);
    return block.map(({ raw }) => raw).join('\n');
  };

  lines.forEach((line, at) => {
    const { text } = line;
    if (text === '---') {
      isFrontMatter = !isFrontMatter && beginsFrontMatter(line);
    } else if (isFrontMatter) {
      readFrontMatter(card, text);
    } else if (text.startsWith('# ')) {
      card.name ||= text.slice(2).trim();
    } else if (text.startsWith('## ')) {
      const heading = text.slice(3).toLowerCase();
      section = HEADINGS.find(([, pattern]) => pattern.test(heading))?.[0] ?? 'other';
      resources.endValue();
      workflow.endValue();
    } else if (section === 'description') {
      if (text && !text.startsWith('#')) card.description += card.description ? `\n${text}` : text;
    } else if (section === 'resources') {
      resources.read(line);
    } else if (section === 'workflow') {
      workflow.read(line);
    } else if (section === 'appInputs') {
      if (hasAppInputs || !text || text.startsWith('#')) return;
      hasAppInputs = true;
      card.appInputs = _parseAppInputs(belowUntilHeading(at));
    } else if (section === 'conventions') {
      const block = CONVENTIONS.find(([, pattern]) => pattern.test(text.toLowerCase()));
      if (block) card.conventions[block[0]] = _parseConventionsBlock(belowUntilHeading(at + 1));
    }
  });
  resources.end();
  return card;
}

/** Elsewhere the same line is a rule between two paragraphs, and what follows it must not get lost. */
const beginsFrontMatter = ({ next }: Line): boolean => /^[a-z][\w-]*:/i.test(next?.text ?? '');

function readFrontMatter(card: Plandeck, text: string): void {
  const [, key, value] = /^(id|name|category|agent|version|tags):(.*)$/.exec(text) ?? [];
  if (key === 'tags') card.tags = splitList(value!);
  else if (key) card[key as 'id' | 'name' | 'category' | 'agent' | 'version'] = value!.trim();
}
