import type {
  ConventionBlock,
  Plandeck,
  PlandeckAppInput,
  PlandeckResource,
  PlandeckStep,
} from '../../records/plandecks.ts';
import { renderFrontMatter } from './frontMatter.ts';

/** The Markdown of a card; the same card always gives the same text. */
export function toPlandeckMd(card: Partial<Plandeck>): string {
  const { description, conventions } = card;
  const name = card.name ?? '';
  const appInputs = listOf(card.appInputs);
  const resources = listOf(card.resources);
  const lines = [
    ...renderFrontMatter(card),
    '',
    `# ${name}`,
    '',
    description ?? '',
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
  if (typeof resource !== 'object' || resource === null) return [`- ${resource}`];
  return [
    `### ${resource.name || '未命名资源'}`,
    field('Type', resource.type),
    field('Source', resource.source),
    field('Path', resource.path),
    field('Purpose', resource.purpose),
    '',
  ];
}

export const renderStep = ({ description, action, ...step }: PlandeckStep): string[] => [
  `### Step ${step.index || 1}: ${step.name ?? ''}`,
  // A step that is only described is read back with its description as the action.
  ...(description && action ? [field('Description', description)] : []),
  field('Action', action || description),
  field('Tool Used', step.tool),
  field('Input', step.input),
  field('Output', step.output),
  field('Checkpoint', step.checkpoint),
  '',
];

/** A list ends with a line of its own, a text doesn't. */
export function _renderConventions(block: ConventionBlock | undefined): string {
  if (!block || block.length === 0) return '-';
  // A text is read back with the empty line below it, which must not become two.
  if (typeof block === 'string') return block.trimEnd();
  return [block]
    .flat()
    .map(group => (typeof group === 'object' && group !== null ? Object.entries(group) : []))
    .map(entries => entries.map(([label, value]) => `${field(label, value)}\n`).join(''))
    .join('\n');
}

const field = (label: string, value: unknown): string => `- **${label}**: ${_mdVal(value)}`;

/** The lines of a longer value are indented, which tells them from the next field. */
export function _mdVal(value: unknown): string {
  if (value === undefined || value === null || value === '') return '-';
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  return text.replace(/\r?\n/g, '\n  ');
}
