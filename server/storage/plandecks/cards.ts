import type { Plandeck, PlandeckSummary } from '../../shared/records/plandecks.ts';
import {
  _migrateConventions,
  mendDescription,
  parsePlandeckMd,
  toPlandeckMd,
  withCutTexts,
} from '../../shared/rules/plandeckMarkdown/index.ts';
import {
  _writePlandeckPair,
  changeTimeOf,
  hashOf,
  loadPlandeckMd,
  markdownIds,
  plandeckExists,
  readRecord,
  recordIds,
  writeRecord,
} from './files.ts';

/** All cards that can be read, the latest change first; a Markdown file that somebody has put there becomes one. */
export function listPlandecks(): PlandeckSummary[] {
  for (const id of markdownIds()) unlessDamaged(() => adoptMarkdown(id));
  const read = (id: string) => ({ card: summarise(readNewest(id)), time: changeTimeOf(id) });
  const cards = recordIds().flatMap(id => unlessDamaged(() => read(id)) ?? []);
  return cards.toSorted((a, b) => b.time - a.time).map(({ card }) => card);
}

/** Null when there is no such card, or when it can't be read. */
export function getPlandeck(id: string): Plandeck | null {
  return plandeckExists(id) ? unlessDamaged(() => _migrateConventions(readNewest(id))) : null;
}

/** The text as its last writer has left it; null when there is no such card. */
export function getPlandeckMd(id: string): string | null {
  const markdown = loadPlandeckMd(id);
  if (markdown !== null || !plandeckExists(id)) return markdown;
  return unlessDamaged(() => {
    _writePlandeckPair(readRecord(id));
    return loadPlandeckMd(id);
  });
}

export function createPlandeck(fields: Partial<Plandeck>): Plandeck {
  const card = beginPlandeck(fields);
  if (card.id === '') throw new Error('Plandeck ID is required');
  if (plandeckExists(card.id)) throw new Error(`Plandeck ${card.id} already exists`);
  return _writePlandeckPair(card);
}

/** Its dates and its task count begin anew, whatever was given. */
export function beginPlandeck(fields: Partial<Plandeck>): Plandeck {
  const agent = fields.agent || '';
  const version = fields.version || 'v1.0';
  return {
    ...(fields as Plandeck),
    agent,
    version,
    createdAt: today(),
    updatedAt: today(),
    taskCount: 0,
  };
}

/** Gives cards the content that `change` answers for them; the others stay untouched. Answers how many it changed. */
export function changePlandecks(change: (card: Plandeck) => Plandeck | false): number {
  const changed = recordIds().flatMap(id => {
    const before = unlessDamaged(() => readNewest(id));
    const card = before && change(before);
    return card ? [{ card, before }] : [];
  });
  for (const { card, before } of changed) _writePlandeckPair(card, before);
  return changed.length;
}

/**
 * Older cards name their agent with the prefix of its runtime, while the engine of jobs tells agents apart by the bare
 * id.
 */
export function migrateAgentPrefixes(): void {
  const prefix = /^crewai:/i;
  const count = changePlandecks(
    card => prefix.test(card.agent) && { ...card, agent: card.agent.replace(prefix, '') },
  );
  if (count > 0) console.log(`[Plandeck] Removed the runtime's prefix from the agents of ${count} card(s)`);
}

/** Gives the records of earlier versions what these have not read of their Markdown, which stays as it is. */
export function recoverCutTexts(): void {
  for (const id of recordIds()) {
    unlessDamaged(() => {
      const card = readNewest(id);
      const whole = withCutTexts(card, loadPlandeckMd(id) ?? '');
      if (whole !== card) writeRecord(whole);
    });
  }
}

/** The record with what was edited in its Markdown outside the application; it is then stored so, too. */
export function readNewest(id: string): Plandeck {
  const record = readRecord(id);
  const newest = takeInEdit(record, loadPlandeckMd(id));
  if (newest === record) return record;
  try {
    writeRecord(newest);
  } catch (error) {
    console.warn(`[Plandeck] The edit of ${id} is not stored yet:`, (error as Error).message);
  }
  return newest;
}

/** The same record when nothing was edited. An empty file is no edit: an editor may be about to fill it. */
function takeInEdit(record: Plandeck, markdown: string | null): Plandeck {
  if (!markdown?.trim()) return record;
  const mdHash = hashOf(markdown);
  if (record.mdHash === mdHash) return record;
  // Older releases kept no hash.
  if (!record.mdHash && toPlandeckMd(record) === mendDescription(markdown, record))
    return { ...record, mdHash };
  return { ...mergeMarkdown(record, markdown), mdHash };
}

/** The id stays, and so does what Markdown can't carry. */
export const mergeMarkdown = (record: Plandeck, markdown: string): Plandeck => ({
  ...record,
  ...parsePlandeckMd(markdown),
  id: record.id,
  updatedAt: today(),
});

function adoptMarkdown(id: string): void {
  if (plandeckExists(id)) return;
  const markdown = loadPlandeckMd(id);
  if (markdown?.trim()) writeRecord({ ...parsePlandeckMd(markdown), id, mdHash: hashOf(markdown) });
}

const summarise = (card: Partial<Plandeck> & { id: string }): PlandeckSummary => ({
  id: card.id,
  name: card.name ?? '',
  description: card.description ?? '',
  agent: card.agent ?? '',
  category: card.category ?? '',
  tags: card.tags ?? [],
  version: card.version ?? '',
  updatedAt: card.updatedAt,
  taskCount: card.taskCount ?? 0,
  resources: card.resources ?? [],
  workflow: card.workflow ?? [],
});

/** One damaged card never keeps the others away. */
function unlessDamaged<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}

export const today = (): string => new Date().toISOString().slice(0, 10);
