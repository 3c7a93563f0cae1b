import { randomBytes } from 'node:crypto';
import type { AgentPersona } from '../../../../shared/records/runtime.ts';
import { parsePlandeckMd, withoutIndents } from '../../../../shared/rules/plandeckMarkdown/index.ts';
import { withoutFrontMatter } from '../../../../shared/rules/text/withoutFrontMatter.ts';
import { UNWRITTEN } from '../../../../shared/rules/unwritten.ts';
import { parsePersona } from '../../../../storage/personas/index.ts';
import { builtInBehind } from '../../../agents/index.ts';
import { revisionOf } from '../../disk/revision.ts';
import { lastingPartOf } from '../notes.ts';

/**
 * Names what an agent is, without what differs from one workbench to the next: its id, its model, what it has noted, and the
 * language in which a built-in one introduces itself. A file that was only written anew is the same.
 */
export function agentRevision(text: string, settings: Partial<AgentPersona> = {}): string {
  const persona = parsePersona(lastingPartOf(text.replaceAll('\r\n', '\n')));
  if (!persona) return revisionOf(text.trim());
  const { id, llm, llmId, llmUrl, llmApiKey, llmProvider, experience, backstory, ...own } = persona;
  const lasting = { ...own, ...settings };
  const builtIn = builtInBehind(lasting);
  const described = builtIn ? { ...lasting, name: builtIn, role: '', goal: '' } : lasting;
  const written = Object.entries(described).filter(([, value]) => value !== null && String(value) !== '');
  return revisionOf([Object.fromEntries(written), backstory === UNWRITTEN.backstory ? '' : backstory]);
}

/** The same for an agent of here, whatever its user has said about scripts since it came. */
export const agentRevisions = (text: string): string[] => [
  agentRevision(text),
  ...([null, 'allow_all', 'disabled'] as const).map(allowScriptExecution =>
    agentRevision(text, { allowScriptExecution }),
  ),
];

/** The same for a card, which is known without its id. How its texts are indented shows in the Markdown alone. */
export function cardRevision(markdown: string): string {
  const { conventions, ...card } = parsePlandeckMd(markdown);
  const blocks = Object.entries(conventions).map(([part, block]) => {
    return [part, typeof block === 'string' ? block : flat(block)];
  });
  const content = { ...flat(card), conventions: Object.fromEntries(blocks), id: '' };
  return revisionOf([content, withoutFrontMatter(markdown).trim()]);
}

const flat = <Value>(value: Value): Value =>
  JSON.parse(JSON.stringify(value, (_key, text) => (typeof text === 'string' ? withoutIndents(text) : text)));

interface Known {
  ids: string[];
  /** Whether one of them is what has come. */
  isSame: (id: string) => boolean;
  /** Whether the app works with it. */
  isUsed?: (id: string) => boolean;
}

/**
 * Under which id something that has come is known here: its own, or that of a copy that came before. Null when it is new
 * and its own id stands for something else.
 */
export function findSame(id: string, { ids, isSame, isUsed = () => false }: Known): string | null {
  const same = ids.filter(known => isNamedLike(known, id) && isSame(known));
  return same.find(isUsed) ?? same.find(known => known === id) ?? same[0] ?? null;
}

/** Whether something of here has the id of what has come, or is called like a copy of that. */
export const isNamedLike = (known: string, id: string): boolean =>
  known === id || known.startsWith(`${id}-imp-`);

export const idForCopy = (id: string): string => `${id}-imp-${randomBytes(3).toString('hex')}`;
