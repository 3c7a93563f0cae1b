import { isSameAgent } from '../../../server/shared/rules/agentId.ts';

/** A card that an agent proposes in its reply. */
export interface CardProposal {
  name: string;
  description: string;
  /** As the agent wrote it. */
  agent: string;
  markdown: string;
}

const TAG = '[PLANDECK_PROPOSAL]';
const HEADING = '# PLANDECK_PROPOSAL';
const DESCRIPTION_LENGTH = 100;

export const isCardProposal = (text: string): boolean => text.includes(TAG) || text.includes(HEADING);

/** What the agent says first; a reply with a heading is the card as a whole. */
export const textBeforeCard = (text: string): string => text.slice(0, Math.max(0, text.indexOf(TAG)));

/** All that could be the card, where the reply doesn't say what is. */
export const textBehindTag = (text: string): string =>
  (text.includes(TAG) ? text.slice(text.indexOf(TAG) + TAG.length) : text).trim();

/** What the reply says of the card; whatever it leaves out is empty. */
export function readCardProposal(text: string): CardProposal {
  const lines = text.split('\n');
  const begins = lines.map(line => line.trim()).find(line => line.startsWith(TAG) || line === HEADING);
  if (!begins) return { name: '', description: '', agent: '', markdown: '' };
  return begins === HEADING ? readHeaded(lines) : readTagged(lines);
}

/** Lines such as "name: …", and the Markdown behind "markdown:". */
function readTagged(lines: string[]): CardProposal {
  const own = lines.filter(line => !line.trim().startsWith(TAG));
  const isMarkdown = (line: string) => line.trim().toLowerCase().startsWith('markdown:');
  const begin = own.findIndex(isMarkdown);
  const head = new Map(
    own.slice(0, begin < 0 ? undefined : begin).flatMap(line => {
      const [, key, value] = /^([^:]+):(.*)$/.exec(line.trim()) ?? [];
      const name = key?.trim().toLowerCase();
      return name && (value!.trim() || name !== 'agent') ? [[name, value!.trim()] as const] : [];
    }),
  );
  const body = begin < 0 ? [] : own.slice(begin).filter(line => !isMarkdown(line));
  return {
    name: head.get('name') ?? '',
    description: head.get('description') ?? '',
    agent: head.get('agent') ?? '',
    markdown: body.join('\n').trim(),
  };
}

/** The whole reply is the card; a table holds its name, and a section says what it is for. */
function readHeaded(lines: string[]): CardProposal {
  const rows = lines.map(line => line.split('|').flatMap(cell => cell.trim() || []));
  const name = rows.find(cells => cells.length === 2 && cells[0] === 'name')?.[1] ?? '';
  const begin = lines.findIndex(line => line.includes('## 卡片目的')) + 1;
  const rest = begin > 0 ? lines.slice(begin) : [];
  const end = rest.findIndex(line => /^(---|##)/.test(line.trim()));
  const purpose = rest.slice(0, end < 0 ? undefined : end).flatMap(line => line.trim() || []);
  const markdown = lines
    .filter(line => line.trim() !== HEADING)
    .join('\n')
    .trim();
  return { name, description: purpose.join(' ').slice(0, DESCRIPTION_LENGTH), agent: '', markdown };
}

/** The agent that the proposal names, if there is one; otherwise the one that is talked to. */
export function chooseAgent(
  agents: { id: string }[],
  proposed: string,
  present: string,
): { agent: string; isReplaced: boolean } {
  if (!proposed) return { agent: present, isReplaced: false };
  if (agents.length === 0) return { agent: proposed, isReplaced: false };
  const known = agents.find(({ id }) => isSameAgent(id, proposed));
  return known ? { agent: known.id, isReplaced: false } : { agent: present, isReplaced: true };
}

/** Random behind the name, of which only plain letters and digits can stand in an id. */
export function idFromName(name: string): string {
  const words = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  return `${words}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
}
