import type {
  ConventionBlock,
  Plandeck,
  PlandeckAppInput,
  PlandeckResource,
  PlandeckStep,
} from '../../records/plandecks.ts';
import { _parseConventionsBlock, CONTENT } from './conventions.ts';
import { asWritten } from './description.ts';
import { renderFrontMatter } from './frontMatter.ts';
import { inOneLine } from './lines.ts';

/** The Markdown of a card; the same card always gives the same text. */
export function toPlandeckMd(card: Partial<Plandeck>): string {
  const { description, conventions } = card;
  const appInputs = listOf(card.appInputs);
  const resources = listOf(card.resources);
  const lines = [
    ...renderFrontMatter(card),
    '',
    `# ${inOneLine(card.name)}`,
    '',
    asWritten(description ?? ''),
    '',
    ...(appInputs.length > 0 ? ['## App Inputs', '', ...appInputs.flatMap(renderAppInput)] : []),
    '## Resource Dependencies',
    '',
    ...(resources.length > 0 ? resources.flatMap(renderResource) : ['暂无']),
    '## Execution Workflow',
    '',
    ...listOf(card.workflow).flatMap(renderStep),
    '## Execution Conventions',
    '',
    '### Input Conventions',
    _renderConventions(conventions?.input),
    '',
    '### Output Conventions',
    _renderConventions(conventions?.output),
    '',
    '### Error Handling',
    _renderConventions(conventions?.errorHandling),
  ];
  return `${lines.join('\n')}\n`;
}

/** Older releases and hands have left other things here and there; a card is readable all the same. */
const listOf = <Item>(value: Item[] | undefined): Item[] => (Array.isArray(value) ? value : []);

export const renderAppInput = ({ key, label, type, required, options = [] }: PlandeckAppInput): string[] => [
  field('key', key),
  field('label', label),
  field('type', type),
  `- **required**: ${Boolean(required)}`,
  ...(type === 'select' ? [`- **options**: ${options.join(', ')}`] : []),
  '',
];

export function renderResource(resource: PlandeckResource): string[] {
  if (typeof resource !== 'object' || resource === null) return [`- ${inOneLine(resource)}`];
  return [
    `### ${inOneLine(resource.name || '未命名资源')}`,
    field('Type', resource.type),
    field('Source', resource.source),
    field('Path', resource.path),
    field('Purpose', resource.purpose),
    '',
  ];
}

export const renderStep = ({ description, action, ...step }: PlandeckStep): string[] => [
  `### Step ${step.index || 1}: ${inOneLine(step.name)}`,
  // A step that is only described is read back with its description as the action.
  ...(description && action ? [field('Description', description)] : []),
  field('Action', action || description),
  field('Tool Used', step.tool),
  field('Input', step.input),
  field('Output', step.output),
  field('Checkpoint', step.checkpoint),
  '',
];

/** What begins something else where it stands without a label: a heading, the head of a card, the name of a block. */
const NOT_PROSE = /^[^\S\n]*(?:#|---\s+[a-z][\w-]*:)|(?:in|out)put conventions/im;

/** A list ends with a line of its own, a text doesn't. */
export function _renderConventions(block: ConventionBlock | undefined): string {
  if (!block || block.length === 0) return '-';
  if (typeof block === 'string') {
    // A text is read back with the empty line below it, which must not become two.
    if (!NOT_PROSE.test(block)) return block.trimEnd();
    const groups = _parseConventionsBlock(block);
    return _renderConventions(typeof groups === 'string' ? [{ [CONTENT]: groups.trim() }] : groups);
  }
  return [block]
    .flat()
    .map(group => (typeof group === 'object' && group !== null ? Object.entries(group) : []))
    .map(entries => entries.map(([label, value]) => `${field(inOneLine(label), value)}\n`).join(''))
    .join('\n');
}

const field = (label: string, value: unknown): string => `- **${label}**: ${_mdVal(value)}`;

/** The lines of a longer value are indented, which tells them from the next field; a blank one at its end can't be. */
export function _mdVal(value: unknown): string {
  if (value === undefined || value === null || value === '') return '-';
  const text = typeof value === 'string' ? value.trimEnd() : JSON.stringify(value);
  // Behind the key, white space says nothing.
  const begin = /^[^\S\n]+\S/.test(text) && text.includes('\n') ? '\n' : '';
  return `${begin}${text}`.replace(/\r?\n/g, '\n  ');
}
